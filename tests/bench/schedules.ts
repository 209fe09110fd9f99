/** How quickly the scheduled tasks open when there are many. Prints one JSON line a figure. */
import { join } from 'node:path';
import type { Page } from '@playwright/test';
import { JobStore } from '../../agent-server/schedules/jobStore.ts';
import { Database, databasePath } from '../../agent-server/sessions/database.ts';
import { Locks } from '../../agent-server/sessions/locks.ts';
import { type Application, signIn, startApplication } from '../journeys/application.ts';
import { median, report } from '../measures.ts';
import { timeUntilShown } from '../pageTimes.ts';

const MANY = 200;
const ROUNDS = 7;
/**
 * Six fields, beginning with the seconds: the second entry means 18:30 from Monday to Friday. The
 * tasks take the entries in turn, so task-5 gets that one and each is used by 50 of the 200 tasks.
 */
const crons = ['0 0 9 * * *', '0 30 18 * * 1-5', '0 15 */6 * * *', '0 0 8 15 1,4,7,10 *'];
// The newest stands first.
const newest = `task-${MANY - 1}`;

/**
 * Writes through a database connection of its own while the application runs, and closes it when
 * the tasks are stored. The window is reloaded afterwards, before the tasks are looked for.
 */
function addSchedules({ folder }: Application): void {
  const database = new Database(databasePath(join(folder, 'config', 'Orvane', 'agent')));
  const jobs = new JobStore(database, new Locks(database));
  const recipe = { version: '1.0.0', title: 'Report', description: 'Sums up', prompt: 'Sum up' };
  for (let index = 0; index < MANY; index += 1) {
    jobs.create(`task-${index}`, crons[index % crons.length] ?? '', recipe);
  }
  database.close();
}

/** The first time the code has to come too. */
async function measureOpenings(page: Page, place: string, text: string) {
  const times: number[] = [];
  for (let round = 0; round <= ROUNDS; round += 1) {
    // Leaves the schedules and waits for the other page's heading, so that text from the round
    // before can't end the next timing early.
    await page.getByRole('button', { name: '会话历史' }).click();
    await page.getByRole('heading', { name: '会话历史' }).waitFor();
    const open = () => page.getByRole('button', { name: '定时计划' }).click();
    times.push(await timeUntilShown(page, open, 'click', place, text));
  }
  const [first = NaN, ...later] = times;
  return { first, later: median(later) };
}

const application = await startApplication();
try {
  const { page } = application;
  await signIn(application, page);
  await page.setViewportSize({ width: 1280, height: 800 });
  // Waits for the text of the empty page, so this has to run before any task is added.
  const none = await measureOpenings(page, 'main b', '还没有定时任务');
  addSchedules(application);
  // Makes the page load its code again, so that the first opening with tasks is as cold as the
  // reference.
  await page.reload();
  const many = await measureOpenings(page, 'main li', newest);
  const goal = 'at most 300 ms';
  report(`${MANY} tasks, first opening`, many.first, 'ms', { reference: none.first, goal });
  report(`${MANY} tasks`, many.later, 'ms', { reference: none.later, goal });
} finally {
  await application.stop();
}
process.exit(0);
