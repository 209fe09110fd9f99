/** How quickly the saved recipes open when there are many. Prints one JSON line a figure. */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { stringify } from 'yaml';
import { type Application, signIn, startApplication } from '../journeys/application.ts';
import { median, report } from '../measures.ts';
import { timeUntilShown } from '../pageTimes.ts';

const MANY = 200;
const ROUNDS = 7;

/**
 * Writes the files straight into the running application's recipe folder, which may not exist yet.
 * It runs before the first opening is timed, so that the cold figure already covers all 200
 * recipes.
 */
function addRecipes({ folder }: Application): void {
  const library = join(folder, 'config', 'Orvane', 'agent', 'config', 'recipes');
  mkdirSync(library, { recursive: true });
  for (let index = 0; index < MANY; index += 1) {
    const recipe = {
      title: `Report ${index}`,
      description: 'Sums up the week of one shop, with its best and its worst day.',
      instructions: 'Look at the figures of {{ shop }} and explain each change.\n'.repeat(40),
      parameters: [
        { key: 'shop', input_type: 'string', requirement: 'required', description: 'Shop' },
      ],
    };
    writeFileSync(join(library, `report-${index}.yaml`), stringify(recipe));
  }
}

const application = await startApplication();
try {
  const { page } = application;
  await signIn(application, page);
  await page.setViewportSize({ width: 1280, height: 800 });
  addRecipes(application);
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  const times: number[] = [];
  // Eight openings: the inclusive bound adds a cold one to the seven that make up the median.
  for (let round = 0; round <= ROUNDS; round += 1) {
    await button('定时计划').click();
    // The recipes have to be off the screen before the next click. Otherwise "Report 0" from the
    // round before could be found at once and the time would be far too short.
    await button('批量管理').waitFor();
    const open = () => button('我的工作流').click();
    // "Report 0" is part of one title only: "Report 10" and "Report 100" don't contain it.
    times.push(await timeUntilShown(page, open, 'click', 'main li', 'Report 0'));
  }
  const [cold = NaN, ...warm] = times;
  report(`${MANY} recipes, first opening`, cold, 'ms', { goal: 'at most 300 ms' });
  report(`${MANY} recipes`, median(warm), 'ms', { goal: 'at most 300 ms' });
} finally {
  await application.stop();
}
// Reached only when everything above succeeded. An error passes through the finally block and ends
// the run before this exit code is set.
process.exit(0);
