/**
 * How soon the largest documents show in the workspace, how long the window stands still meanwhile,
 * and how soon a key shows in their editors. Prints one JSON line for each figure.
 */
import { shownChat, sidePanel, startWorkspaceChat } from '../journeys/workspaceChat.ts';
import { median, report } from '../measures.ts';
import { sheetFile, wordFile } from '../officeFiles.ts';
import { measureKey, measurePress, type Press, reportPresses } from '../panelMeasures.ts';
import { smallPdf } from '../smallPdf.ts';

const ROUNDS = 3;
const SENTENCE = '各位店长好。本周门店的平均毛利率比上周略低，其中三家降幅较大，请先看下面两点。';

/**
 * Word counts w:sz in half points, so 21 is 10.5 pt. The text goes into the XML unescaped and must
 * not contain & or <.
 */
const run = (text: string) => `<w:r><w:rPr><w:sz w:val="21"/></w:rPr><w:t>${text}</w:t></w:r>`;
/**
 * Twenty paragraphs of two sentences and then pageEnd, a hundred times over, make 2,000
 * paragraphs. With an empty pageEnd the same text flows on, and the pages have to be found by
 * layout.
 */
const wordPages = (pageEnd: string) =>
  wordFile((`<w:p>${run(SENTENCE).repeat(2)}</w:p>`.repeat(20) + pageEnd).repeat(100));

/**
 * Ten cells a row, numbered from 1 as the format wants: 2,000 rows give 20,000 cells. The values
 * run from 0 to 96 and start again.
 */
function sheet(rows: number): Promise<Uint8Array> {
  const cells = (row: number) =>
    Array.from('ABCDEFGHIJ', (column) => `<c r="${column}${row}" s="0"><v>${row % 97}</v></c>`);
  const row = (_: unknown, index: number) =>
    `<row r="${index + 1}">${cells(index + 1).join('')}</row>`;
  return sheetFile(Array.from({ length: rows }, row).join(''));
}

const chat = await startWorkspaceChat();
try {
  const { page } = chat.application;
  const panel = sidePanel(page);
  const lastLink = shownChat(page).getByRole('button', { name: /^链接/ }).last();
  const button = (name: string) => panel.getByLabel(name, { exact: true });
  const worded = (name: string) => panel.locator('button:visible', { hasText: name });
  // The first line stands at 780 and each next one 12 points lower, so the sixtieth is at 780 - 59
  // × 12 = 72, still on the page.
  const lines = `BT /F1 9 Tf 50 780 Td ${`(${'word '.repeat(24)}) Tj 0 -12 Td `.repeat(60)} ET`;
  // The last entry is the selector that proves the preview is there. An empty one stands for a
  // file whose preview is not timed: an alert is awaited instead, and just its editor is measured.
  const files: [what: string, name: string, content: string | Uint8Array, preview: string][] = [
    [
      'Word, 100 pages',
      'a.docx',
      await wordPages('<w:p><w:r><w:br w:type="page"/></w:r></w:p>'),
      'h2',
    ],
    ['Word, 100 pages without breaks', 'b.docx', await wordPages(''), 'h2'],
    ['sheet, 20,000 cells', 'c.xlsx', await sheet(2_000), 'h2'],
    ['sheet, 8 MB of XML', 'd.xlsx', await sheet(23_000), ''],
    ['PDF, 120 pages', 'e.pdf', smallPdf(lines, { pages: 120 }), 'canvas'],
    ['PDF, 300 pages (refused)', 'f.pdf', smallPdf(lines, { pages: 300 }), '[role=alert]'],
    ['text, 500 KB', 'g.txt', `${SENTENCE}\n`.repeat(4_300), 'h2'],
  ];
  for (const [what, name, content, preview] of files) {
    chat.write(name, content);
    await chat.openFile(name);
    await panel
      .locator(preview || '[role=alert]')
      .filter({ visible: true })
      .first()
      .waitFor();
    const [previews, editors, keys] = [[], [], []] as [Press[], Press[], number[]];
    const isRefused = preview === '[role=alert]';
    // An empty selector skips the loop. Rounds count from 1 because the round is also the number
    // of newlines appended; with 0 the first content would equal what is already open.
    for (let round = 1; preview && round <= ROUNDS; round += 1) {
      // An unchanged file stays as it is on the screen. What lies behind the end of one is not read.
      chat.write(name, Buffer.concat([Buffer.from(content), Buffer.alloc(round, '\n')]));
      if (isRefused) await button(`关闭 ${name}`).click();
      // A refused file is closed first and opened again from the last link in the chat; the others
      // are read again in place.
      previews.push(await measurePress(isRefused ? lastLink : button('重新读取'), preview));
    }
    if (preview) reportPresses(`preview of ${what}`, previews, 1_000);
    if (!name.endsWith('.pdf')) {
      for (let round = 0; round < ROUNDS; round += 1) {
        // Before the first round no editor is open, so there is nothing to cancel. The editor of
        // the last round stays open for the keys and the saving below.
        if (round > 0) await worded('取消').click();
        editors.push(await measurePress(worded('编辑'), 'textarea, td input'));
      }
      reportPresses(`editor of ${what}`, editors, preview ? 1_000 : undefined);
      const field = panel.locator('textarea, td input').first();
      for (let key = 0; key < 15; key += 1) keys.push(await measureKey(field));
      report(`editor of ${what}: a key`, median(keys), 'ms', { goal: 33 });
      // Saving is measured once, while the 15 typed keys are still unsaved.
      reportPresses(`saving ${what}`, [
        await measurePress(worded('保存'), 'header output + button'),
      ]);
    }
    await button(`关闭 ${name}`).click();
  }
} finally {
  await chat.stop();
}
process.exit(0);
