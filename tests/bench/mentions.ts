/** How quickly "@" offers the files of a large project. Prints one JSON line a figure. */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { signIn, startApplication } from '../journeys/application.ts';
import { median, report } from '../measures.ts';
import { timeUntilShown, watchKeys } from '../pageTimes.ts';

const FOLDERS = 500;
const FILES_IN_EACH = 100;
const ROUNDS = 7;

/**
 * Each place gets its own step folder, so no file overwrites another: place 45 goes to
 * part-5/section-3/step-45. All places together make 500 × 100 = 50,000 empty files.
 */
function makeProject(folder: string): void {
  for (let place = 0; place < FOLDERS; place += 1) {
    // Some lie side by side, some deep in others.
    const path = join(folder, `part-${place % 40}`, `section-${place % 7}`, `step-${place}`);
    mkdirSync(path, { recursive: true });
    for (let index = 0; index < FILES_IN_EACH; index += 1) {
      writeFileSync(join(path, `report-${index}.md`), '');
    }
  }
}

const application = await startApplication();
try {
  const { page } = application;
  const project = join(application.folder, 'project');
  makeProject(project);
  await signIn(application, page);
  // Has to come before the project menu is opened below, because the folder is picked there by its
  // name.
  await page.evaluate((path) => window.desktopBridge.addRecentDir(path), project);
  await page.setViewportSize({ width: 1280, height: 800 });
  await page.getByRole('button', { name: '无项目' }).click();
  await page.getByRole('menuitem', { name: 'project' }).click();
  const textBox = page.getByRole('textbox', { name: '消息', exact: true });

  const times: number[] = [];
  // The bound is inclusive, so there are eight rounds: the first is reported on its own as the
  // cold one, and the median covers the other seven.
  for (let round = 0; round <= ROUNDS; round += 1) {
    // Removes the "@" of the round before, so that each press starts from an empty box.
    await textBox.fill('');
    const type = () => textBox.press('@');
    times.push(await timeUntilShown(page, type, 'keydown', '[role=option]', 'part-0'));
  }
  const [cold = NaN, ...warm] = times;
  const count = (FOLDERS * FILES_IN_EACH).toLocaleString('en');
  report(`"@" in ${count} files, first time`, cold, 'ms', { goal: 'at most 200 ms' });
  report(`"@" in ${count} files`, median(warm), 'ms', { goal: 'at most 200 ms' });

  await page.evaluate(watchKeys);
  /** The most frames that one of the keys needs. */
  const typeBehind = async (first: string): Promise<number> => {
    await textBox.fill(first);
    await page.waitForTimeout(500);
    // The list in the page keeps growing from one call to the next. Its length before typing marks
    // where the frames of this call's keys begin.
    const known = (await readKeys()).length;
    await textBox.pressSequentially('report-7', { delay: 70 });
    await page.waitForTimeout(100);
    return Math.max(...(await readKeys()).slice(known));
  };
  // A const declared after the function that uses it: this works because typeBehind is first
  // called below. A call above this line would throw.
  const readKeys = () =>
    page.evaluate(() => (window as unknown as { keyFrames: number[] }).keyFrames);
  // The same eight characters are typed behind an ordinary letter, which gives the cost of a key
  // without a mention.
  const plain = await typeBehind('a');
  const further = await typeBehind('@');
  report('frames until a further key shows', further, 'frames', { reference: plain, goal: 2 });
} finally {
  await application.stop();
}
process.exit(0);
