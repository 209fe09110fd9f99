/*
 * Builds the table of request handlers through which windows list, create, change, allow, run and
 * stop scheduled jobs. Handlers that take params parse them with zod first, so malformed input
 * rejects the call before the store or the runner is touched. Jobs go back to the window as plain
 * records rather than as stored. Creating, resuming or retiming a job also notes who pays for it
 * and then calls `changed`, in that order, so the scheduler's next look finds the job complete.
 */
import { z } from 'zod';
import type { ConfigStore, MethodTable } from '../contracts.ts';
import { recipeRecord, unattendedValues } from '../recipes/recipe.ts';
import { isoTime, toSessionInfo } from '../sessions/sessionInfo.ts';
import { readPayer } from '../turn/onePayer.ts';
import type { JobRunner } from './jobRunner.ts';
import type { Job, JobStore } from './jobStore.ts';

const ofSchedule = z.object({ scheduleId: z.string() });
/**
 * `scheduleId` and `jobId` both carry the id under which the store keeps a job; only the request's
 * field name differs.
 */
const ofJob = z.object({ jobId: z.string() });

/** The answer to the question before a recipe is scheduled. */
export const consentRecord = z.object({
  extensions: recipeRecord.shape.extensions,
  allowedTexts: z.record(z.string(), z.string()).optional(),
});

/** A job as windows know it. */
function toRecord(jobs: JobStore, job: Job) {
  // Optional fields are left out rather than sent as undefined, and the start time and session
  // appear only during a run.
  const { id, recipe, cron, paused, hasChanged, payer, isUnpaid, lastRun, runSessionId } = job;
  // Asked once, so that the three fields that depend on it agree within one record.
  const isRunning = jobs.isRunning(id);
  return {
    id,
    source: recipe ? '' : id,
    cron,
    paused,
    hasChanged,
    isUnpaid,
    ...(payer && { payer }),
    currentlyRunning: isRunning,
    ...(lastRun !== undefined && { lastRun: isoTime(lastRun) }),
    ...(isRunning && lastRun !== undefined && { jobStartTime: isoTime(lastRun) }),
    ...(isRunning && runSessionId && { currentSessionId: runSessionId }),
  };
}

/** `changed` lets the scheduler look at once. */
export function scheduleMethods(
  jobs: JobStore,
  runner: JobRunner,
  config: ConfigStore,
  changed: () => void,
): MethodTable {
  return {
    async 'schedules/list'() {
      const listed = jobs.list();
      const isBilled = await runner.findBilled(listed);
      // A job whose payer was missed costs points all the same, for its pictures.
      const payerOf = (job: Job) => (job.isUnpaid || isBilled(job) ? job.payer : undefined);
      // The payer is replaced in a copy, which leaves the listed job as it was.
      return { jobs: listed.map((job) => toRecord(jobs, { ...job, payer: payerOf(job) })) };
    },

    async 'schedules/sessions/list'(params) {
      // A limit of 0 is accepted; a negative or fractional one is rejected.
      const record = ofSchedule.extend({ limit: z.int().min(0) });
      const { scheduleId, limit } = record.parse(params);
      return { sessions: runner.listRuns(scheduleId, limit).map(toSessionInfo) };
    },

    async 'schedules/create'(params) {
      const record = z.object({
        id: z.string().trim().min(1),
        recipe: recipeRecord,
        cron: z.string(),
        allowedTexts: consentRecord.shape.allowedTexts,
      });
      const { id, recipe, cron, allowedTexts } = record.parse(params);
      unattendedValues(recipe);
      // An empty `allowedTexts` still counts as consent given and is checked; only a missing one
      // skips this. Nothing is stored yet, so a refusal leaves no job behind.
      if (allowedTexts) await runner.refuseHiddenParts(recipe);
      // Read before the job is stored: no await then separates `create` from `notePayer`, and
      // nothing else in this process can see the job without its payer.
      const payer = await readPayer(config);
      jobs.create(id, cron, recipe, allowedTexts);
      jobs.notePayer(id, payer);
      changed();
      return { job: toRecord(jobs, jobs.get(id)) };
    },

    async 'schedules/delete'(params) {
      jobs.delete(ofSchedule.parse(params).scheduleId);
    },

    async 'schedules/pause'(params) {
      jobs.pause(ofSchedule.parse(params).scheduleId, true);
    },

    async 'schedules/unpause'(params) {
      const { scheduleId } = ofSchedule.parse(params);
      const payer = await readPayer(config);
      jobs.pause(scheduleId, false);
      jobs.notePayer(scheduleId, payer);
      changed();
    },

    async 'schedules/update'(params) {
      const { scheduleId, cron } = ofSchedule.extend({ cron: z.string() }).parse(params);
      const payer = await readPayer(config);
      jobs.changeCron(scheduleId, cron);
      jobs.notePayer(scheduleId, payer);
      changed();
      return { job: toRecord(jobs, jobs.get(scheduleId)) };
    },

    /** Also tells the id of a saved recipe, whose sub-recipes may lie beside it. */
    async 'schedules/changed-recipe'(params) {
      const { scheduleId } = ofSchedule.parse(params);
      const recipe = await runner.findChanged(scheduleId);
      const isSaved = !jobs.get(scheduleId).recipe;
      return recipe ? { recipe, ...(isSaved && { recipeId: scheduleId }) } : {};
    },

    async 'schedules/allow'(params) {
      // What remains after taking out the id is just the two consent fields, since zod drops keys
      // it does not know.
      const { scheduleId, ...consent } = consentRecord.extend(ofSchedule.shape).parse(params);
      jobs.allow(scheduleId, consent);
      jobs.noteChanged(scheduleId, false);
      jobs.notePayer(scheduleId, await readPayer(config));
    },

    async 'schedules/run-now'(params) {
      return runner.run(ofSchedule.parse(params).scheduleId);
    },

    async 'schedules/running-job/kill'(params) {
      await jobs.stop(ofJob.parse(params).jobId);
      return { message: '任务已停止。' };
    },

    async 'schedules/running-job/inspect'(params) {
      const job = jobs.get(ofJob.parse(params).jobId);
      if (!jobs.isRunning(job.id) || job.lastRun === undefined) return { running: false };
      // The session is null while a run has none yet. A start 2,600 ms ago gives 3 seconds, and
      // one that seems to lie ahead because the clock was set back gives 0.
      return {
        running: true,
        sessionId: job.runSessionId ?? null,
        jobStartTime: isoTime(job.lastRun),
        runningDurationSeconds: Math.max(0, Math.round((Date.now() - job.lastRun) / 1_000)),
      };
    },
  };
}
