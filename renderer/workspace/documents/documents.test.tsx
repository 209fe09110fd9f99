import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { DesktopBridge } from '../../../shared/bridge.ts';
import { makeWorkbook } from '../../../shared/office/make/sheets/makeWorkbook.ts';
import { bridge, renderScreen } from '../../../tests/screen.tsx';
import { smallPdf } from '../../../tests/smallPdf.ts';
import { MessageBoxHost } from '../../shell/dialogs/MessageBoxHost.tsx';
import { FileTab } from '../tabs/FileTab.tsx';
import type { WorkspaceTab } from '../tabs/workspaceTabs.ts';
import { EditablePreview } from './edit/EditablePreview.tsx';
import { EmployeePreview } from './preview/EmployeePreview.tsx';

const saveDocument = vi.fn<DesktopBridge['saveDocument']>();
const status = vi.fn<(dirty: boolean, busy: boolean) => void>();
const onSaved = vi.fn<(file: File) => void>();
const readAgain = vi.fn<() => void>();

beforeEach(() => {
  vi.resetAllMocks();
  bridge.saveDocument = saveDocument.mockResolvedValue('saved');
});

const button = (name: string) => page.getByRole('button', { name, exact: true });
const text = () => page.getByLabelText('编辑正文');

async function edit(name: string, content: BlobPart, active = true) {
  const tab = { source: undefined, project: undefined, active, status, onSaved, readAgain };
  const draw = (bits: BlobPart) => (
    <div data-chat-file className="flex h-96 flex-col">
      <EditablePreview file={new File([bits], name)} {...tab}>
        预览
      </EditablePreview>
      <MessageBoxHost />
    </div>
  );
  const { rerender } = await renderScreen(draw(content));
  await button('编辑').click();
  return (changed: BlobPart) => rerender(draw(changed));
}

test.each([
  ['\uFEFFa\r\nb', '\uFEFF甲\r\n乙\r\n'],
  ['a\rb\n', '甲\r乙\r'],
  ['a', '甲\n乙\n'],
])('the text %j keeps its mark and its line ends', async (stored, saved) => {
  await edit('a.CSV', stored);
  await text().fill('甲\n乙\n');
  await userEvent.keyboard('{Control>}s{/Control}');
  await expect.element(page.getByText('已保存')).toBeVisible();
  expect(saveDocument.mock.lastCall![0].bytes).toEqual(new TextEncoder().encode(saved));
  expect(onSaved).toHaveBeenCalledOnce();
  expect(status).toHaveBeenLastCalledWith(false, false);
});

const fromCore = (reason: string) => () =>
  Promise.reject(new Error(`Error invoking remote method 'preview-save': Error: ${reason}`));

test.each<[string, DesktopBridge['saveDocument'], string]>([
  ['[1]', async () => 'copy', '已另存副本，原文件未变'],
  ['[1]', async () => 'cancelled', '未保存'],
  ['[1,]', async () => 'copy', 'JSON 格式有误，请检查后再保存。'],
  ['[1]', fromCore('EEXIST: file already exists'), '文件已存在，请换一个副本名称。'],
  ['[1]', fromCore('EBUSY: locked'), '文件被占用或无写入权限，请关闭其他编辑器或另存副本。'],
  ['[1]', fromCore('文件位置已变更。'), '文件位置已变更。'],
])('edits that did not reach the file stay unsaved (%#)', async (typed, answer, told) => {
  saveDocument.mockImplementation(answer);
  await edit('a.json', '[]');
  await text().fill(typed);
  status.mockClear();
  await button('另存副本').click();
  await expect.element(page.getByText(told, { exact: true })).toBeVisible();
  await expect.element(text()).toHaveValue(typed);
  expect(status).toHaveBeenLastCalledWith(true, false);
  expect(status.mock.calls.every(([dirty]) => dirty)).toBe(true);
});

test('while a save is under way nothing changes and no second one starts', async () => {
  const answer = Promise.withResolvers<'cancelled'>();
  saveDocument.mockReturnValue(answer.promise);
  await edit('a.txt', 'a');
  await text().fill('ab');
  await userEvent.keyboard('{Control>}ss{/Control}c');
  answer.resolve('cancelled');
  await expect.element(button('保存')).toBeEnabled();
  await expect.element(text()).toHaveValue('ab');
  expect(saveDocument).toHaveBeenCalledOnce();
});

test('a file that changes while nothing is typed yet is edited as it is now', async () => {
  const change = await edit('a.txt', 'a');
  await expect.element(text()).toHaveValue('a');
  await change('b');
  await expect.element(text()).toHaveValue('b');
  await text().fill('bc');
  await change('d');
  await expect.element(text()).toHaveValue('bc');
});

test('a file that changes under the caret is renewed when that leaves it', async () => {
  const change = await edit('a.txt', 'a');
  await text().click();
  await change('b');
  await new Promise((resolve) => setTimeout(resolve, 50));
  await expect.element(text()).toHaveValue('a');
  await userEvent.tab();
  await expect.element(text()).toHaveValue('b');
});

test('a workbook that changes still shows the sheet that was chosen', async () => {
  const workbook = async (february: number) =>
    new Uint8Array(
      await makeWorkbook([
        { name: 'Januar', columns: [{ header: 'Miete' }], rows: [[1]] },
        { name: 'Februar', columns: [{ header: 'Miete' }], rows: [[february]] },
      ]),
    );
  const change = await edit('a.xlsx', await workbook(2));
  await button('下一页').click();
  const cell = page.getByRole('textbox', { name: 'A2', exact: true });
  await expect.element(cell).toHaveValue('2');
  await change(await workbook(3));
  await expect.element(cell).toHaveValue('3');
});

test('a sheet that has become shorter shows its last rows', async () => {
  const workbook = async (count: number) =>
    new Uint8Array(
      await makeWorkbook([
        { name: 'Kasse', columns: [{ header: 'Posten' }], rows: Array(count).fill([1]) },
      ]),
    );
  const change = await edit('a.xlsx', await workbook(100));
  await button('下一组行').click();
  await button('下一组行').click();
  await change(await workbook(50));
  await expect.element(page.getByRole('textbox', { name: 'A51', exact: true })).toHaveValue('1');
});

test('who gives up edits sees what was made of the file meanwhile', async () => {
  let stored = 'old';
  bridge.composerRead = async () => ({
    path: '/project/a.txt',
    bytes: new TextEncoder().encode(stored),
    name: 'a.txt',
    type: 'text/plain',
  });
  const tab = { path: '/project/a.txt', root: '/project' };
  const props = { tab, quote: undefined, pick: vi.fn(), active: true, locked: false, status };
  await renderScreen(
    <>
      <FileTab {...props} />
      <MessageBoxHost />
    </>,
  );
  await button('编辑').click();
  await text().fill('mine');
  stored = 'new';
  await button('取消').click();
  await button('放弃修改').click();
  await expect.element(page.getByText('new', { exact: true })).toBeVisible();
});

test('edits that were begun while a file was read again outlive that file', async () => {
  const stored = { path: '/project/a.txt', name: 'a.txt', type: 'text/plain' };
  bridge.composerRead = async () => ({ ...stored, bytes: new TextEncoder().encode('old') });
  const props = { quote: undefined, pick: vi.fn(), active: true, status };
  const draw = (tab: WorkspaceTab, locked: boolean) => (
    <FileTab tab={tab} locked={locked} {...props} />
  );
  const tab = { path: '/project/a.txt', root: '/project' };
  const screen = await renderScreen(draw(tab, false));
  await button('编辑').click();
  const reading = Promise.withResolvers<never>();
  bridge.composerRead = () => reading.promise;
  const again = { ...tab };
  await screen.rerender(draw(again, false));
  await text().fill('mine');
  await screen.rerender(draw(again, true));
  reading.reject(new Error('ENOENT: no such file or directory'));
  await new Promise((resolve) => setTimeout(resolve, 50));
  await expect.element(text()).toHaveValue('mine');
});

test('a tab that is not on the screen ignores the key; the old text is no edit; giving up asks', async () => {
  await edit('a.md', 'a', false);
  await text().fill('b');
  await userEvent.keyboard('{Control>}s{/Control}');
  await text().fill('a');
  await expect.element(button('保存')).toBeDisabled();
  await text().fill('c');
  await button('取消').click();
  await button('继续编辑').click();
  await expect.element(text()).toHaveValue('c');
  await button('取消').click();
  await button('放弃修改').click();
  await expect.element(button('编辑')).toHaveFocus();
  expect(status).toHaveBeenLastCalledWith(false, false);
  expect(saveDocument).not.toHaveBeenCalled();
});

test('a column of formulas and its heading stand as its results do', async () => {
  const headings = ['品名', '数量', '金额', '等级', '到期', '折后', '抽查'];
  const row = (name: string, count: number, at: number) => [
    name,
    count,
    `=B${at}*3`,
    `=IF(C${at}>100,"高","低")`,
    `=DATE(2026,12,B${at})`,
    `=IF(B${at}>9,C${at}*0.9,"")`,
    // The only one that is stored without a result.
    `=RAND()*B${at}`,
  ];
  const columns = headings.map((header) => ({ header }));
  const rows = [row('茶', 40, 2), row('水', 3, 3), row('糖', 5, 4)];
  await edit('a.xlsx', new Uint8Array(await makeWorkbook([{ name: 'a', columns, rows }])));
  const cell = (name: string) => page.getByRole('textbox', { name, exact: true });
  await expect.element(cell('A1')).toBeVisible();
  const standsAtEnd = (name: string) => getComputedStyle(cell(name).element()).textAlign === 'end';
  const cells = Array.from('ABCDEFG', (column) => [`${column}1`, `${column}3`]).flat();
  expect(cells.filter(standsAtEnd).join(' ')).toBe('B1 B3 C1 C3 F1 F3 G1 G3');
});

test.each<[string, BlobPart, string]>([
  ['big.txt', 'a'.repeat(1_048_577), 'Office 文件最多 16 MB，文本最多 1 MB。'],
  ['old.csv', new Uint8Array([0xd6, 0xd0]), '无法识别编码，请另存为 UTF-8 后重试。'],
  ['broken.docx', 'no zip', '文件结构损坏，无法预览。'],
])('%s cannot be edited', async (name, content, refusal) => {
  await edit(name, content);
  await expect.element(page.getByRole('alert')).toHaveTextContent(refusal);
  expect(status).toHaveBeenLastCalledWith(false, false);
});

test.each([
  ['big.log', 'a'.repeat(600_000), '文本超过 512 KB，请拆分后再预览。'],
  ['wide.txt', 'a\0', '无法预览此文本，请检查 UTF-8 编码或拆分文件。'],
  ['long.pdf', smallPdf('', { pages: 121 }), 'PDF 超过 120 页，请拆分后再预览。'],
  ['broken.pdf', 'no PDF', 'PDF 无法读取，请检查文件。'],
])('%s has no preview', async (name, content, refusal) => {
  await renderScreen(<EmployeePreview file={new File([content], name)} />);
  await expect.element(page.getByRole('alert')).toHaveTextContent(refusal);
});

test('a PDF is drawn page by page, and another file starts at its first', async () => {
  const pdf = () => new File([smallPdf('0 0 600 800 re f', { pages: 120 })], 'a.pdf');
  const screen = await renderScreen(<EmployeePreview file={pdf()} />);
  await button('下一页').click();
  const second = page.getByRole('img', { name: 'PDF 第 2 页' });
  await expect.element(second).toBeVisible();
  const { data } = (second.element() as HTMLCanvasElement)
    .getContext('2d')!
    .getImageData(9, 9, 1, 1);
  expect(Array.from(data)).toEqual([0, 0, 0, 255]);
  await screen.rerender(<EmployeePreview file={pdf()} />);
  await expect.element(page.getByText('1 / 120')).toBeVisible();
});
