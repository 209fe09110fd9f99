/**
 * How long the window stands still at most while it reads large files that were attached. Prints
 * one JSON line for each kind of file.
 */
import { randomBytes } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from '@playwright/test';
import JSZip from 'jszip';
import { signIn, startApplication } from '../journeys/application.ts';
import { dropFiles } from '../journeys/dropFiles.ts';
import { median, report } from '../measures.ts';
import { smallPdf } from '../smallPdf.ts';

const ROUNDS = 5;

/**
 * Office documents are zip archives, so the parts are given as paths inside the archive with their
 * content.
 */
async function officeFile(parts: Record<string, string | Buffer>): Promise<Buffer> {
  const zip = new JSZip();
  for (const [path, content] of Object.entries(parts)) zip.file(path, content);
  return zip.generateAsync({ type: 'nodebuffer', compression: 'DEFLATE' });
}

/**
 * The repeated paragraphs hold 88,000 characters of text but compress to very little. Random bytes
 * do not compress, so the picture keeps the file above 7 MB.
 */
const wordFile = () =>
  officeFile({
    'word/document.xml': `<d>${'<p><r><t>Net margin of the week</t></r></p>'.repeat(4_000)}</d>`,
    'word/media/image1.png': randomBytes(7_500_000),
  });

/**
 * The sheet is found through its relationship: `r:id="a"` in the workbook matches `Id="a"`, which
 * points to the worksheet. That holds 1,000 rows of 10 cells.
 */
function workbook(): Promise<Buffer> {
  const row = `<row>${'<c><v>1234567</v></c>'.repeat(10)}</row>`;
  return officeFile({
    'xl/workbook.xml': '<w xmlns:r="r"><sheet name="A" r:id="a"/></w>',
    'xl/_rels/workbook.xml.rels': '<r><Relationship Id="a" Target="worksheets/a.xml"/></r>',
    'xl/worksheets/a.xml': `<w>${row.repeat(1_000)}</w>`,
  });
}

/** A picture of 48 million pixels, as a telephone makes it. */
function photo(page: Page): Promise<Uint8Array> {
  return page.evaluate(async () => {
    const canvas = new OffscreenCanvas(8_000, 6_000);
    const context = canvas.getContext('2d')!;
    // Scattered squares in changing colours give the JPEG detail to encode; a plain area would
    // shrink to a small file.
    for (let count = 0; count < 20_000; count += 1) {
      context.fillStyle = `hsl(${count % 360} 60% 50%)`;
      context.fillRect(Math.random() * 8_000, Math.random() * 6_000, 60, 60);
    }
    const blob = await canvas.convertToBlob({ type: 'image/jpeg', quality: 0.9 });
    return new Uint8Array(await blob.arrayBuffer());
  });
}

/** The longest time between two frames until the file is ready. */
async function measurePause(page: Page, path: string): Promise<number> {
  await page.evaluate(() => {
    const state = { longest: 0, isOver: false };
    // The state hangs on `window` because the second `evaluate` below shares no variables with
    // this one. Each call puts a new object there, so rounds do not mix.
    Object.assign(window, { pauses: state });
    let last = performance.now();
    const tick = () => {
      // While the main thread is busy no frame callback runs, so the blockage shows as one long
      // gap: callbacks at 0, 16 and 216 ms give 200.
      state.longest = Math.max(state.longest, performance.now() - last);
      last = performance.now();
      if (!state.isOver) requestAnimationFrame(tick);
    };
    requestAnimationFrame(tick);
  });
  await dropFiles(page, [path]);
  const remove = page.getByRole('region', { name: '本轮附件' }).getByRole('button', {
    name: /^移除/,
  });
  // The button to remove the attachment is the sign that the file is ready. The watch began before
  // the drop, so the whole reading falls within it.
  await remove.waitFor();
  const longest = await page.evaluate(() => {
    const { pauses } = window as unknown as { pauses: { longest: number; isOver: boolean } };
    pauses.isOver = true;
    return pauses.longest;
  });
  // Removed again, since a second attachment in the next round would make the locator match two
  // buttons and fail.
  await remove.click();
  return longest;
}

const application = await startApplication();
try {
  const { page } = application;
  await signIn(application, page);
  const text = `BT /F1 9 Tf 50 780 Td ${`(${'word '.repeat(16)}) Tj 0 -12 Td `.repeat(10)} ET`;
  // The photo is drawn in the page, so this list can be built only while the application runs. All
  // contents exist before the first pause is measured.
  const files: [name: string, content: Uint8Array][] = [
    ['text.txt', Buffer.from('words '.repeat(15_000))],
    ['report.docx', await wordFile()],
    ['table.xlsx', await workbook()],
    ['book.pdf', Buffer.from(smallPdf(text, { pages: 100 }))],
    ['photo.jpg', await photo(page)],
  ];
  for (const [name, content] of files) {
    const path = join(application.folder, name);
    writeFileSync(path, content);
    const pauses: number[] = [];
    for (let round = 0; round < ROUNDS; round += 1) {
      // Each round gives its single longest pause: 40, 42, 45, 48 and 300 ms would be reported as
      // 45.
      pauses.push(await measurePause(page, path));
    }
    report(`longest pause while ${name} is read`, median(pauses), 'ms', { goal: 50 });
  }
} finally {
  await application.stop();
}
// Reached only if nothing above threw; it ends the process even if something still keeps the event
// loop alive.
process.exit(0);
