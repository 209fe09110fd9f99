/**
 * What it costs to bring over a thousand conversations of another program: the time, and the longest
 * frame of the window meanwhile. Prints one JSON line for each figure.
 */
import { join } from 'node:path';
import { codexFolder, codexLine, writeLines } from '../foreignHistory.ts';
import { chooseInAccountMenu, signIn, startApplication } from '../journeys/application.ts';
import { measure, report } from '../measures.ts';
import { measureFrames } from '../pageTimes.ts';

const CONVERSATIONS = 1_000;
const MESSAGES = 20;

const application = await startApplication();
try {
  const { page, folder } = application;
  await signIn(application, page);
  for (let index = 0; index < CONVERSATIONS; index += 1) {
    const messages = Array.from({ length: MESSAGES }, (_, place) =>
      codexLine(place % 2 ? 'assistant' : 'user', `门店 ${index} 的毛利率。`.repeat(40)),
    );
    writeLines(join(codexFolder(folder), `${index}.jsonl`), messages);
  }
  const start = page.getByRole('button', { name: /^一键迁移（/ });
  const found = await measure(async () => {
    await chooseInAccountMenu(page, '迁移会话记录');
    await start.waitFor();
  });
  report('a thousand conversations: until they are found', found, 'ms');
  let time = 0;
  const longest = await measureFrames(page, async () => {
    time = await measure(async () => {
      await start.click();
      await page.getByText(/^迁移结束/).waitFor({ timeout: 300_000 });
    });
    // The sidebar reads its list anew.
    await page.waitForTimeout(1_000);
  });
  report('a thousand conversations: until they are imported', time, 'ms');
  report('a thousand conversations: longest frame', longest, 'ms', { goal: 100 });
} finally {
  await application.stop();
}
