/*
 * Opens files in the side panel of a workspace, changes them there and checks what was written to
 * disk. For Office files `startEditing` hands back a function that saves, and tests fill in fields
 * before they call it. It compares the saved file with the bytes it began with, so parts that
 * nobody touched are watched as well. Other tests pick a text file outside the project, scroll
 * through a long document and look at single pixels of PDF pages.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from '@playwright/test';
import { findChangedParts, officeFile, partText, wordFile } from '../officeFiles.ts';
import { smallPdf } from '../smallPdf.ts';
import { sidePanel, startWorkspaceChat, type WorkspaceChat } from './workspaceChat.ts';

let chat: WorkspaceChat;

test.beforeEach(async () => {
  chat = await startWorkspaceChat();
});
test.afterEach(() => chat.stop());

/**
 * A function and not a constant, because `chat` is a new one in each test.
 */
const panel = () => sidePanel(chat.application.page);
const press = (name: string) => panel().getByRole('button', { name, exact: true }).click();
const field = (name: string) => panel().getByRole('textbox', { name, exact: true });
const shown = (text: string) => panel().getByText(text).filter({ visible: true });

/** Answers what saves the file and tells its new bytes and changed parts. */
async function startEditing(name: string, bytes: Uint8Array) {
  const path = chat.write(name, bytes);
  await chat.openFile(name);
  await expect(shown('预览展示可提取的内容')).toBeVisible();
  await press('编辑');
  // To be called after the edits. It waits for 已保存 before it reads the file, since the old bytes
  // could still be there until then.
  return async () => {
    await chat.application.page.keyboard.press('Control+s');
    await expect(shown('已保存')).toBeVisible();
    const saved = readFileSync(path);
    return { saved, changed: await findChangedParts(bytes, saved) };
  };
}

test('a letter, a workbook and slides are corrected in place', async () => {
  test.slow();
  const saveLetter = await startEditing('letter.docx', await officeFile('docx'));
  const sentence = await field('段落 2').inputValue();
  // Corrects two slips of the pen, 本州 to 本周 and 题交 to 提交. If the sample lost them, the text would
  // stay as it was and the checks below would fail.
  await field('段落 2').fill(sentence.replace('本州', '本周').replace('题交', '提交'));
  const letter = await saveLetter();
  expect(letter.changed).toEqual(['word/document.xml']);
  // The field holds plain text, yet the bold run inside the paragraph must still be bold after
  // saving.
  expect(await partText(letter.saved, 'word/document.xml')).toContain('<w:b/></w:rPr><w:t>徐汇店<');
  await expect(
    panel()
      .getByRole('paragraph')
      .filter({ hasText: /^本周.*提交。$/ }),
  ).toBeVisible();

  const saveWorkbook = await startEditing('margins.xlsx', await officeFile('xlsx'));
  await expect(field('C2')).toHaveValue('2025-09-15');
  await field('C2').fill('2025-10-01');
  // The whole column shows percentages.
  await field('E6').fill('40%');
  await expect(field('E6')).not.toHaveAccessibleDescription(/按文本保存/);
  // The sheet has moved sideways by now. Its row numbers lie above the cells.
  const isOnTop = (heading: Element) => {
    const { left, top } = heading.getBoundingClientRect();
    // Looks 5 pixels inside the corner of the heading. Were a cell lying over it, that cell would
    // be found there instead.
    return document.elementFromPoint(left + 5, top + 5) === heading;
  };
  const rowNumber = panel().getByRole('rowheader', { name: '6', exact: true });
  expect(await rowNumber.evaluate(isOnTop)).toBe(true);
  await expect(field('D4')).not.toBeEditable();
  // `fill` would replace the text. This goes to its end and types there, so the line break inside
  // the cell must survive, as 徐汇店\n二楼! shows below.
  await field('A2').press('Control+End');
  await field('A2').pressSequentially('!');
  await press('下一页');
  await field('B3').fill('7');
  // The list is complete: a change in another part of the workbook, such as its styles, would fail
  // here.
  expect((await saveWorkbook()).changed).toEqual([
    'xl/workbook.xml',
    'xl/worksheets/sheet1.xml',
    'xl/worksheets/sheet2.xml',
  ]);
  expect(await shown('二楼!').textContent()).toBe('徐汇店\n二楼!');
  await expect(shown('2025-10-01')).toBeVisible();

  const saveSlides = await startEditing('review.pptx', await officeFile('pptx'));
  await panel().getByRole('combobox', { name: '选择页面' }).click();
  await chat.application.page.getByRole('option', { name: '第 2 页' }).click();
  await field('段落 1').fill('损耗核对');
  // Page 2 was edited, so the second slide alone may differ.
  expect((await saveSlides()).changed).toEqual(['ppt/slides/slide2.xml']);
});

test('a file picked from outside the project is saved in its place, again and again', async () => {
  const { page, folder } = chat.application;
  const path = join(folder, '自选.txt');
  writeFileSync(path, '原文');
  await page.getByRole('button', { name: '文件与浏览器' }).click();
  await expect(panel()).toBeVisible();
  // Playwright would hand over the content alone, without the path.
  const browser = await page.context().newCDPSession(page);
  // The answer is a handle to the element and not a copy. Its `objectId` tells the next command
  // which input gets the file.
  const { result } = await browser.send('Runtime.evaluate', {
    expression: 'document.querySelector("[data-workspace] aside input[type=file]")',
  });
  await browser.send('DOM.setFileInputFiles', { objectId: result.objectId!, files: [path] });
  // The second round shows that the first save did not lose the path of the picked file.
  for (const text of ['第一稿', '第二稿']) {
    await press('编辑');
    await field('编辑正文').fill(text);
    await press('保存');
    await expect(shown('已保存')).toBeVisible();
    expect(readFileSync(path, 'utf8')).toBe(text);
  }
});

test('the last paragraph of a long document can be reached and changed', async () => {
  const paragraphs = Array.from(
    { length: 900 },
    (_, at) => `<w:p><w:r><w:t>${at}</w:t></w:r></w:p>`,
  );
  // The texts count from 0 and the fields from 1, so 段落 900 holds 899. After the edit 完 has to
  // follow 898.
  const save = await startEditing('long.docx', await wordFile(paragraphs.join('')));
  // The wheel turns what lies under the mouse, so the mouse is first brought over the document.
  await field('段落 1').hover();
  await chat.application.page.mouse.wheel(0, 100_000);
  await field('段落 900').fill('完');
  expect(await partText((await save()).saved, 'word/document.xml')).toMatch(/898.*完/);
});

test('a page that was scanned in black and white is drawn, and so is what a form was filled in with', async () => {
  // Eight lines of eight black dots, packed as a fax is.
  const packing = '/F[/AHx/CCF]/DP[null<</K -1/Columns 8/Rows 8>>]';
  const scan = `600 0 0 800 0 0 cm BI /W 8/H 8/BPC 1/CS/G${packing} ID 26A2FFFE> EI`;
  // The field has a value but no `/AP` entry with a ready drawing, so the viewer has to draw the
  // letter itself.
  const entries = ['/Subtype/Widget/FT/Tx/T(a)/V(b)/Rect[0 0 600 800]'];
  const files = { 'scan.pdf': smallPdf(scan), 'form.pdf': smallPdf('', { entries }) };
  for (const [name, content] of Object.entries(files)) {
    chat.write(name, content);
    await chat.openFile(name);
    const dot = await panel()
      .getByRole('img', { name: 'PDF 第 1 页' })
      .filter({ visible: true })
      .evaluate((canvas: HTMLCanvasElement) =>
        canvas.getContext('2d')!.getImageData(400, 500, 1, 1).data.join(),
      );
    // Black and opaque. A canvas on which nothing was drawn would give 0,0,0,0, and white paper
    // 255,255,255,255.
    expect(dot, name).toBe('0,0,0,255');
  }
});
