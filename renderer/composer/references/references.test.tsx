/*
 * Renders the pickers in a real browser page against a bridge whose functions each test replaces.
 * The hosts' callbacks write into one shared list, `received`, so a test can check what arrived
 * and in which order. That list and the local storage, which would carry over from test to test,
 * are emptied before each one.
 */
import { beforeEach, expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { bridge, renderScreen } from '../../../tests/screen.tsx';
import {
  readKnowledgeBindings,
  setKnowledgeBindings,
} from '../../team/knowledge/knowledgeBindings.ts';
import { EnterpriseKnowledgeConnect } from './EnterpriseKnowledgeConnect.tsx';
import { KnowledgeLibraryDialog } from './KnowledgeLibraryDialog.tsx';
import { ReferencePickerSwitch } from './ReferencePickerSwitch.tsx';

const button = (name: string | RegExp) => page.getByRole('button', { name });
const none = () => undefined;
/** What the hosts of the pickers got. */
let received: unknown[];
/**
 * Files are recorded by their names and closing as 'closed', which keeps the expected lists short.
 */
const host = {
  onClose: () => void received.push('closed'),
  onInsert: (text: string) => void received.push(text),
  onFiles: (files: File[]) => void received.push(files.map(({ name }) => name)),
  workingDir: '/work',
};

beforeEach(() => {
  received = [];
  localStorage.clear();
  bridge.orvaneGetProfile = async () => ({ username: 'lin', balance: 0 });
});

test('a folder is searched once for a word, and read below its root', async () => {
  const asked: unknown[] = [];
  // A folder tree of two levels: the root has just the directory 数据, and anything below it has
  // just 六月.csv.
  bridge.composerList = async (root = '', parts, search) => {
    asked.push([root, parts, search]);
    const entries = [
      { name: parts.length > 0 ? '六月.csv' : '数据', directory: parts.length === 0 },
    ];
    // Reporting more entries below the root is what brings up the line about the first 100.
    return { root, entries, more: parts.length > 0 };
  };
  bridge.composerRead = async (root, parts, name) => {
    const path = [root, ...parts, name].join('/');
    return { name, path, type: 'text/csv', bytes: new Uint8Array(2) };
  };
  await renderScreen(<ReferencePickerSwitch mode="group" {...host} />);
  await button('数据').click();
  await expect.element(page.getByText('仅显示前 100 项，请搜索文件名。')).toBeVisible();
  // An input method enters a text at once, too: a busy machine would search for each key.
  await userEvent.fill(page.getByRole('searchbox'), '六月');
  // Enter follows the filling at once, yet the list below allows a single request for 六月.
  await userEvent.keyboard('{Enter}');
  await expect
    .poll(() => asked)
    .toEqual([
      ['/work', [], ''],
      ['/work', ['数据'], ''],
      ['/work', ['数据'], '六月'],
    ]);
  // Opening a folder and searching in it must not reach the host; only the click on a file does,
  // and the file comes before the closing.
  expect(received).toEqual([]);
  await button('六月.csv').click();
  expect(received).toEqual([['六月.csv'], 'closed']);
});

test('of my cloud files a long text is refused, and one that comes after closing is dropped', async () => {
  // The first text is one character over the limit of 24,000, the second well within it.
  const texts = ['长'.repeat(24_001), '短'];
  // `btoa` accepts only characters up to 255, so the text is turned into UTF-8 bytes first, one
  // character for each.
  const base64 = texts.map((text) => btoa(String.fromCharCode(...new TextEncoder().encode(text))));
  // Holds back the download of 短文.md until the test lets it go.
  const late = Promise.withResolvers<void>();
  bridge.orvaneWorkbenchRequest = async (_area, operation, parameters) => {
    const files = ['长文.md', '短文.md', '幻灯片.pptx'].map((name, index) => ({
      id: `${index}`,
      name,
      size: atob(base64[index] ?? '').length,
      createdAt: 0,
    }));
    // Every other operation is answered as a download of the file with the given id.
    if (operation === 'list') return { result: { files } };
    const { id } = parameters as { id: string };
    if (id === '1') await late.promise;
    return { result: { ...files[Number(id)], base64: base64[Number(id)] } };
  };
  const screen = await renderScreen(<ReferencePickerSwitch mode="library" {...host} />);
  // Refused for its name, so it does not matter that this file has no content here.
  await button(/^幻灯片/).click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('此格式暂不支持直接引用');
  await button(/^长文/).click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('正文过长或无法解析');
  await button(/^短文/).click();
  await expect.element(button('短文.md 读取中…')).toBeVisible();
  // Closes the picker while the download is still waiting; only then is the file released.
  await screen.unmount();
  late.resolve();
  // The expected outcome is that nothing happens, which cannot be polled for, so the late file
  // gets a moment to arrive.
  await new Promise((resolve) => setTimeout(resolve, 50));
  // Covers the two refused files too: they neither insert anything nor close the picker.
  expect(received).toEqual([]);
});

// Without `onInsert` and `onFiles` the dialog has another title, no tabs and no button for
// quoting.
test('the knowledge centre alone only shows what it finds', async () => {
  const asked: string[] = [];
  bridge.orvaneKnowledgeSearch = async (keyword) => {
    asked.push(keyword);
    if (keyword === '坏')
      throw new Error("Error invoking remote method 'x': Error: 请先登录 Orvane。");
    // The empty title becomes 未命名资料, and the empty library drops out of the place, leaving 手册 · 位置
    // 2.
    return [{ title: '', source: '手册', library: '', text: '片段', score: null, position: 2 }];
  };
  await renderScreen(<KnowledgeLibraryDialog onClose={none} />);
  const field = page.getByRole('searchbox', { name: '检索关键词' });
  // Blanks alone must not start a search; `asked` has no entry for them at the end.
  await field.fill('  ');
  await userEvent.keyboard('{Enter}');
  await field.fill(' 表格 ');
  await userEvent.keyboard('{Enter}');
  await expect
    .element(page.getByRole('listitem'))
    .toHaveTextContent('[1] 未命名资料手册 · 位置 2片段');
  await expect.element(page.getByRole('dialog', { name: '知识中心' })).toBeVisible();
  expect([button('引用到对话').query(), page.getByRole('tab').query()]).toEqual([null, null]);
  await field.fill('坏');
  await userEvent.keyboard('{Enter}');
  // Anchored at both ends, so the prefix of the remote call must be gone.
  await expect.element(page.getByRole('alert')).toHaveTextContent(/^请先登录 Orvane。$/);
  expect(asked).toEqual(['表格', '坏']);
});

test('three bases at most are connected, and none that the account no longer sees', async () => {
  const projects = ['甲', '乙', '丙', '丁'].map((name) => ({ id: name, name }));
  bridge.orvaneWorkbenchRequest = async () => ({
    result: { teams: [{ id: 't1', name: '示例科技', projects }] },
  });
  const location = { scope: { account: 'lin', scope: '["lin",null]' }, session: 's1' };
  // Connected earlier, but not among the projects that the bridge now returns.
  const selected = [{ id: '旧', name: '旧库' }];
  setKnowledgeBindings(location, selected);
  const connect = (
    <EnterpriseKnowledgeConnect location={location} selected={selected} close={host.onClose} />
  );
  const base = (name: string) => page.getByRole('checkbox', { name: `示例科技 / ${name}` });
  const screen = await renderScreen(connect);
  // Three ticks reach the limit although 旧库 was passed as selected, so that one does not count.
  for (const name of ['丙', '甲', '乙']) await base(name).click();
  await expect.element(base('丁')).toBeDisabled();
  await base('乙').click();
  await button('连接').click();
  const names = () => readKnowledgeBindings(location).map(({ name }) => name);
  // Saved in the order of the list, not of the clicks: 丙 was ticked before 甲 but comes after it.
  expect(names()).toEqual(['示例科技 / 甲', '示例科技 / 丙']);
  await screen.unmount();
  await renderScreen(connect);
  await button('断开连接').click();
  // One closing stems from connecting, the other from disconnecting.
  expect([names(), received]).toEqual([[], ['closed', 'closed']]);
});
