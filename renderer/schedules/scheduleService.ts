import { askAgent } from '../agent/connection/acpConnection.ts';
import type { NimbrelAcpClient } from '../agent/connection/agentMethods.ts';
import { isRecipeDeclinedError } from '../agent/connection/agentErrors.ts';
import { askToSchedule } from '../agent/recipes/recipeConsent.ts';
import type { RecipeDraft, ScheduleConsent } from '../agent/records/recipes.ts';
import type { ScheduledJob, SessionInfo } from '../agent/records/sessions.ts';

/** Requests under way, never their results: callers at the same time share one. */
const listings = new Map<string, Promise<unknown>>();

/** Whoever asks for a list from now on gets a fresh one. Requests under way still answer. */
function clearScheduleCaches(): void {
  listings.clear();
}

function shared<Answer>(key: string, ask: () => Promise<Answer>): Promise<Answer> {
  const running = listings.get(key);
  // Each key belongs to one kind of request.
  if (running) return running as Promise<Answer>;
  const request = ask().finally(() => {
    if (listings.get(key) === request) listings.delete(key);
  });
  listings.set(key, request);
  return request;
}

async function change<Answer>(
  failure: string,
  ask: (nimbrel: NimbrelAcpClient) => Promise<Answer>,
): Promise<Answer> {
  const answer = await askAgent(failure, ask);
  clearScheduleCaches();
  return answer;
}

export function listSchedules(): Promise<ScheduledJob[]> {
  return shared('', () =>
    askAgent(
      'Failed to list schedules',
      async (nimbrel) => (await nimbrel.schedulesList_unstable({})).jobs,
    ),
  );
}

/** The sessions of the latest runs, newest first. */
export function listScheduleSessions(scheduleId: string, limit: number): Promise<SessionInfo[]> {
  return shared(`${scheduleId}:${limit}`, () =>
    askAgent(
      'Failed to list schedule sessions',
      async (nimbrel) =>
        (await nimbrel.schedulesSessionsList_unstable({ scheduleId, limit })).sessions,
    ),
  );
}

/** `cron` has six fields, seconds first, and is read in the computer's own time zone. */
export function createSchedule(schedule: {
  id: string;
  recipe: RecipeDraft;
  cron: string;
  allowedTexts?: ScheduleConsent['allowedTexts'];
}): Promise<ScheduledJob> {
  return change(
    'Failed to create schedule',
    async (nimbrel) => (await nimbrel.schedulesCreate_unstable(schedule)).job,
  );
}

export function deleteSchedule(scheduleId: string): Promise<void> {
  return change('Failed to delete schedule', (nimbrel) =>
    nimbrel.schedulesDelete_unstable({ scheduleId }),
  );
}

/** Asks about sub-recipes that say what the user has not read. False when they are not allowed. */
export async function allowChangedSchedule(scheduleId: string): Promise<boolean> {
  const failure = 'Failed to read the scheduled recipe';
  // Whatever is wrong with the task itself is told by its run.
  const { recipe, recipeId } = await askAgent(failure, (nimbrel) =>
    nimbrel.schedulesChangedRecipe_unstable({ scheduleId }),
  ).catch(() => ({ recipe: undefined, recipeId: undefined }));
  if (!recipe) return true;
  try {
    const consent = await askToSchedule(recipe, recipeId);
    await askAgent(failure, (nimbrel) =>
      nimbrel.schedulesAllow_unstable({ scheduleId, ...consent }),
    );
    return true;
  } catch (error) {
    if (isRecipeDeclinedError(error)) return false;
    throw error;
  }
}

/** Answers when the run is over. What has changed since the user allowed the task is asked first. */
export async function runScheduleNow(
  scheduleId: string,
): Promise<{ status: 'completed' | 'cancelled'; sessionId?: string | null | undefined }> {
  if (!(await allowChangedSchedule(scheduleId))) return { status: 'cancelled' };
  return change('Failed to run schedule now', (nimbrel) =>
    nimbrel.schedulesRunNow_unstable({ scheduleId }),
  );
}

export function pauseSchedule(scheduleId: string): Promise<void> {
  return change('Failed to pause schedule', (nimbrel) =>
    nimbrel.schedulesPause_unstable({ scheduleId }),
  );
}

export function unpauseSchedule(scheduleId: string): Promise<void> {
  return change('Failed to unpause schedule', (nimbrel) =>
    nimbrel.schedulesUnpause_unstable({ scheduleId }),
  );
}

export function updateScheduleCron(scheduleId: string, cron: string): Promise<ScheduledJob> {
  return change(
    'Failed to update schedule',
    async (nimbrel) => (await nimbrel.schedulesUpdate_unstable({ scheduleId, cron })).job,
  );
}

/** Stops the run in progress; `jobId` is the schedule's id. */
export function killScheduleJob(jobId: string): Promise<{ message: string }> {
  return change('Failed to kill running job', (nimbrel) =>
    nimbrel.schedulesRunningJobKill_unstable({ jobId }),
  );
}

/** What is known of the run in progress; `jobId` is the schedule's id. */
export function inspectScheduleJob(jobId: string) {
  return askAgent('Failed to inspect running job', (nimbrel) =>
    nimbrel.schedulesRunningJobInspect_unstable({ jobId }),
  );
}
