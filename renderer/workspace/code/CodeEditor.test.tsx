/*
 * Drives the real editor component in a browser with typed keys, and checks what the user sees,
 * what `status` is told and what the desktop bridge is asked to write. The bridge functions are
 * mocks, set before each test to answer that saving works and that a pack is installed. `open`
 * mounts one file and focuses it, so the first key typed lands in front of the text. Promises left
 * pending let some tests act while a save or a check is still under way.
 */
import { editor } from 'monaco-editor/editor';
import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { DesktopBridge } from '../../../shared/bridge.ts';
import type { LanguagePackResult, SaveDocumentResult } from '../../../shared/files.ts';
import { bridge, renderScreen } from '../../../tests/screen.tsx';
import { sha256Hex } from '../../lib/sha256.ts';
import { CodeEditor } from './CodeEditor.tsx';

const saveDocument = vi.fn<DesktopBridge['saveDocument']>();
const languagePack = vi.fn<DesktopBridge['languagePack']>();
const status = vi.fn();
const quote = vi.fn();
// Assigned once: a reset clears the calls and answers of a mock but keeps the function itself, so
// this holds for each test.
Object.assign(bridge, { saveDocument, languagePack });

beforeEach(() => {
  // Must come before the default answers, which it would otherwise wipe.
  vi.resetAllMocks();
  saveDocument.mockResolvedValue('saved');
  languagePack.mockResolvedValue({ installed: true });
});

const note = () => page.getByRole('status');
const button = (name: string) => page.getByRole('button', { name, exact: true });
const save = () => userEvent.keyboard('{Control>}s{/Control}');

/** The caret stands at the start of the text. */
async function open(name: string, text: string): Promise<editor.ICodeEditor> {
  const tab = { source: undefined, project: undefined, active: true, onSaved: vi.fn() };
  await renderScreen(
    <div className="flex h-80 flex-col">
      <CodeEditor
        {...tab}
        file={new File([text], name)}
        path={name}
        status={status}
        quote={quote}
      />
    </div>,
  );
  // The list stays empty until the file has been read and the session has created its editor, so
  // this polls for up to 45 seconds. Taking the first entry relies on editors of earlier tests
  // being gone.
  const view = await vi.waitUntil(() => editor.getEditors()[0], 45_000);
  view.focus();
  return view;
}

test('the file is dirty just while its text differs from the saved one', async () => {
  await open('a.py', 'ab');
  // From `ab` the steps give `1ab`, `ab`, `2b` and `ab`. `2b` is as long as the saved text, so a
  // comparison of lengths alone would miss it.
  const steps = { '1': true, '{Backspace}': false, '{Delete}2': true, '{Backspace}a': false };
  for (const [keys, dirty] of Object.entries(steps)) {
    await userEvent.keyboard(keys);
    expect(status).toHaveBeenLastCalledWith(dirty, false);
  }
  await expect.element(button('保存')).toBeDisabled();
  await userEvent.keyboard('3');
  await save();
  await expect.element(note()).toHaveTextContent('已保存');
  // The saved text is `3ab`; undoing brings back `ab`, which was clean before the save and now
  // counts as an edit.
  await userEvent.keyboard('{Control>}z{/Control}');
  expect(status).toHaveBeenLastCalledWith(true, false);
});

test('saving changes only what was typed, and the next save starts from the saved bytes', async () => {
  // Holds what an editor might tidy up: a tab, a Unicode line separator, Windows line ends, an
  // empty line and trailing spaces.
  const rest = 'a \t\u2028b\r\n\r\n  ';
  // Of the two marks the first is the byte order mark and the second belongs to the text. Both
  // must be in the saved bytes.
  await open('a.py', `\uFEFF\uFEFF${rest}`);
  for (const key of '12') {
    await userEvent.keyboard(key);
    await save();
    await expect.element(note()).toHaveTextContent('已保存');
  }
  const encode = (typed: string) => new TextEncoder().encode(`\uFEFF\uFEFF${typed}${rest}`);
  // The first digest is that of the untouched file, the second that of the bytes the first save
  // sent.
  expect(saveDocument.mock.calls.map(([request]) => request)).toMatchObject([
    { bytes: encode('1'), digest: await sha256Hex(encode('')) },
    { bytes: encode('12'), digest: await sha256Hex(encode('1')) },
  ]);
});

test.each<[SaveDocumentResult | Error, string]>([
  ['copy', '已另存副本'],
  ['cancelled', '未保存'],
  [new Error('EACCES'), '保存失败，请检查文件权限。'],
])('after the answer %s the edits are still unsaved', async (answer, text) => {
  // Stays pending, so the steps up to the answer happen during the save.
  const saving = Promise.withResolvers<SaveDocumentResult>();
  saveDocument.mockReturnValue(saving.promise);
  const view = await open('a.py', '');
  await userEvent.keyboard('1');
  await save();
  // The editor is read-only during the save, so this key is dropped, and the second save returns
  // early because one is running. That is why the bridge is called once and the text ends as `13`,
  // not `123`.
  await userEvent.keyboard('2');
  await save();
  await expect.poll(() => saveDocument).toHaveBeenCalledOnce();
  expect(status).toHaveBeenLastCalledWith(true, true);
  if (answer instanceof Error) saving.reject(answer);
  else saving.resolve(answer);
  await expect.poll(() => status).toHaveBeenLastCalledWith(true, false);
  await expect.element(note()).toHaveTextContent(text);
  await userEvent.keyboard('3');
  expect(view.getValue()).toBe('13');
});

test('a file with mixed line ends cannot be edited, and a long selection is not quoted', async () => {
  // One Windows line end among 6,000 plain ones makes the file mixed. With plain line ends the
  // whole text has 2 + 12,000 = 12,002 characters, just over the limit for quoting.
  await open('a.py', `a\r\n${'b\n'.repeat(6_000)}`);
  await userEvent.keyboard('1');
  await expect.element(note()).toHaveTextContent('换行格式不统一，已只读打开。');
  await userEvent.keyboard('{Control>}a{/Control}');
  await button('引用选区').click();
  await expect.element(note()).toHaveTextContent('请选取 12,000 个字符以内的代码');
  expect(quote).not.toHaveBeenCalled();
});

test('the answer to a check is dropped once the text has changed', async () => {
  await open('a.js', 'let');
  await expect.element(button('检查语法')).toBeVisible();
  // Holds back the answer to one check, so that the key typed below changes the text before the
  // issues arrive.
  const checking = Promise.withResolvers<LanguagePackResult>();
  languagePack.mockReturnValueOnce(checking.promise);
  await button('检查语法').click();
  await expect.element(button('处理中…')).toBeDisabled();
  await userEvent.keyboard('1');
  const issues = [{ offset: 0, length: 1, message: 'Too late', warning: false }];
  checking.resolve({ installed: true, issues });
  await expect.element(button('检查语法')).toBeEnabled();
  // Neither a mark nor a note of the late answer may appear; the note is the one for unsaved text.
  expect([editor.getModelMarkers({}), note().element().textContent]).toEqual([[], '未保存']);
});

test('a pack that fails its check is offered for installing again', async () => {
  await open('a.css', 'a {}');
  await expect.element(button('检查语法')).toBeVisible();
  // Only the check itself fails; later questions get the answer that the pack is not installed,
  // which brings back the install button.
  languagePack.mockRejectedValueOnce(new Error('请重新安装检查包'));
  languagePack.mockResolvedValue({ installed: false });
  await button('检查语法').click();
  await expect.element(note()).toHaveTextContent('检查失败，请检查文件大小或重新安装');
  await expect.element(page.getByRole('button', { name: /^安装语法检查/ })).toBeEnabled();
});

test('a Vue file has the languages of its blocks, and snippets', async () => {
  const view = await open('a.vue', '');
  const blocks = `<script setup LANG='ts'>\nlet a\n</script>\n<style lang="scss">\n$a: 1\n</style>\n<script>\nlet a`;
  const languages = () =>
    editor
      .tokenize(blocks, 'vue')
      .filter((_line, index) => index % 3 === 1)
      .map(([token]) => token?.language);
  await expect.poll(languages).toEqual(['typescript', 'scss', 'javascript']);
  await userEvent.keyboard('v-fo');
  await expect.element(page.getByText('列表渲染')).toBeVisible();
  // Enter accepts the snippet with its first placeholder selected. Typing `1` fills the linked one
  // too, hence `1 in items` and `1.id`.
  await userEvent.keyboard('{Enter}1');
  expect(view.getValue()).toBe('v-for="1 in items" :key="1.id"');
});
