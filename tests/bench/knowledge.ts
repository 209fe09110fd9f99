/**
 * How long the core keeps a window waiting while the agent reads the largest workbook that the
 * cloud library takes. Prints one JSON line for each figure.
 */
import { randomBytes } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from '@playwright/test';
import { AgentWindow } from '../agentWindow.ts';
import { signIn, startApplication } from '../journeys/application.ts';
import { inTime, measure, median, report } from '../measures.ts';
import { officeFile } from '../officeFiles.ts';

const ROUNDS = 5;
const FILE_BYTES = 10 * 1_048_576;
/** Just under what the agent reads of one part. */
const PART_BYTES = 11.9 * 1_048_576;

/**
 * The row for 1,000,000 is at least as long as any that is made here, so the result stays within
 * `bytes`. A shared string then takes 23 characters, and PART_BYTES has room for 542,524 of them.
 * Length equals bytes because the rows are plain ASCII.
 */
const until = (bytes: number, row: (index: number) => string) =>
  Array.from({ length: Math.floor(bytes / row(1e6).length) }, (_, index) => row(index + 1)).join(
    '',
  );

/** The tables are as long as they may be, and pictures fill the rest. */
async function largestWorkbook(): Promise<Uint8Array> {
  // With t="s" the value is a zero-based index into the shared strings. There are 29,498 rows and
  // far more strings, so each reference finds its entry.
  const cells = (row: number) =>
    Array.from('ABCDEFGHIJ', (column) => `<c r="${column}${row}" t="s"><v>${row}</v></c>`).join('');
  const rows = until(PART_BYTES, (row) => `<row r="${row}">${cells(row)}</row>`);
  const strings = until(PART_BYTES, (index) => `<si><t>${index}</t></si>`);
  // The pattern keeps the opening sheetData tag and replaces everything through the merged cells,
  // which would not fit the new rows. Its s flag lets the dot cross line breaks.
  const tables = {
    'xl/worksheets/sheet1.xml': (text: string) =>
      text.replace(/(?<=<sheetData>).*<\/mergeCells>/s, () => `${rows}</sheetData>`),
    'xl/sharedStrings.xml': `<sst>${strings}</sst>`,
  };
  // The tables are packed once without a picture to learn their compressed size. Random bytes
  // hardly compress, so a picture of the remaining size brings the file close to FILE_BYTES, and
  // 4,096 bytes are left for what the archive adds.
  const { length } = await officeFile('xlsx', tables);
  const picture = randomBytes(FILE_BYTES - length - 4_096);
  return officeFile('xlsx', { ...tables, 'xl/media/image1.png': picture });
}

/** The longest that a call of this window waits for the core while `work` goes on. */
async function longestCall(page: Page, work: () => Promise<unknown>): Promise<number> {
  // The promise of the loop is wrapped in an object, so evaluateHandle returns at once. Returned
  // bare, it would be awaited, and the loop ends only when isOver is set further down.
  const calls = await page.evaluateHandle(() => {
    const state = { longest: 0, isOver: false };
    const ask = async () => {
      while (!state.isOver) {
        const start = performance.now();
        await window.desktopBridge.getIsFullScreen();
        state.longest = Math.max(state.longest, performance.now() - start);
        await new Promise((resolve) => setTimeout(resolve, 2));
      }
    };
    return { state, asked: ask() };
  });
  await inTime('the agent to read the workbook', work());
  // Awaiting `asked` after setting isOver lets the call in flight finish, so a wait that outlasts
  // the work still counts.
  const longest = calls.evaluate(async ({ state, asked }) => {
    state.isOver = true;
    await asked;
    return state.longest;
  });
  return inTime('the core to answer a call', longest);
}

const workbook = await largestWorkbook();
const application = await startApplication();
try {
  const { page, folder } = application;
  await signIn(application, page);
  const file = { name: '最大.xlsx', base64: Buffer.from(workbook).toString('base64') };
  const { result, error } = await page.evaluate(
    (upload) => window.desktopBridge.orvaneWorkbenchRequest('library', 'upload', upload, 'demo'),
    { ...file, returnCreatedId: true },
  );
  if (error) throw new Error(error);
  const { createdId } = result as { createdId: string };

  const agent = await AgentWindow.openBeside(page);
  const sessionId = await inTime('a new session', agent.newSession(folder));
  // A failed read throws, so that a quick refusal is not timed as a quick read.
  const read = async () => {
    const { content, isError } = await agent.nimbrel.toolsCall_unstable({
      sessionId,
      extensionName: 'orvane-knowledge',
      name: 'orvane-knowledge__library_read',
      arguments: { file_id: createdId, reference: true },
    });
    if (isError) throw new Error(JSON.stringify(content));
  };
  const [idle, busy, times] = [[], [], []] as [number[], number[], number[]];
  for (let round = 0; round < ROUNDS; round += 1) {
    // Each round first measures a second without reading, so the idle figure, reported as the
    // reference, comes from the same stretch of the run as the busy one.
    idle.push(await longestCall(page, () => sleep(1_000)));
    busy.push(await longestCall(page, async () => times.push(await measure(read))));
  }
  report('reading the largest workbook of the library', median(times), 'ms');
  report('longest bridge call meanwhile', median(busy), 'ms', {
    reference: median(idle),
    goal: 50,
  });
  agent.close();
} finally {
  await application.stop();
}
// This ends the process even if a connection is still open. After an error it is not reached,
// since the error leaves the try block once the application has stopped.
process.exit(0);
