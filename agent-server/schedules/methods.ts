import { z } from 'zod';
import type { MethodTable } from '../contracts.ts';
import { recipeRecord, unattendedValues } from '../recipes/recipe.ts';
import { isoTime, toSessionInfo } from '../sessions/sessionInfo.ts';
import type { SessionStore } from '../sessions/sessionStore.ts';
import type { JobRunner } from './jobRunner.ts';
import type { Job, JobStore } from './jobStore.ts';

const ofSchedule = z.object({ scheduleId: z.string() });
const ofJob = z.object({ jobId: z.string() });

/** The answer to the question before a recipe is scheduled. */
export const consentRecord = z.object({
  extensions: recipeRecord.shape.extensions,
  allowedTexts: z.record(z.string(), z.string()).optional(),
});

/** A job as windows know it. */
function toRecord(jobs: JobStore, job: Job) {
  const { id, recipe, cron, paused, hasChanged, lastRun, runSessionId } = job;
  const isRunning = jobs.isRunning(id);
  return {
    id,
    source: recipe ? '' : id,
    cron,
    paused,
    hasChanged,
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
  store: SessionStore,
  changed: () => void,
): MethodTable {
  return {
    'schedules/list': async () => ({ jobs: jobs.list().map((job) => toRecord(jobs, job)) }),

    async 'schedules/sessions/list'(params) {
      const record = ofSchedule.extend({ limit: z.int().min(0) });
      const { scheduleId, limit } = record.parse(params);
      return { sessions: store.runsOfJob(scheduleId, limit).map(toSessionInfo) };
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
      if (allowedTexts) await runner.refuseHiddenParts(recipe);
      const job = jobs.create(id, cron, recipe, allowedTexts);
      changed();
      return { job: toRecord(jobs, job) };
    },

    async 'schedules/delete'(params) {
      jobs.delete(ofSchedule.parse(params).scheduleId);
    },

    async 'schedules/pause'(params) {
      jobs.pause(ofSchedule.parse(params).scheduleId, true);
    },

    async 'schedules/unpause'(params) {
      jobs.pause(ofSchedule.parse(params).scheduleId, false);
      changed();
    },

    async 'schedules/update'(params) {
      const { scheduleId, cron } = ofSchedule.extend({ cron: z.string() }).parse(params);
      const job = jobs.changeCron(scheduleId, cron);
      changed();
      return { job: toRecord(jobs, job) };
    },

    /** Also tells the id of a saved recipe, whose sub-recipes may lie beside it. */
    async 'schedules/changed-recipe'(params) {
      const { scheduleId } = ofSchedule.parse(params);
      const recipe = await runner.findChanged(scheduleId);
      const isSaved = !jobs.get(scheduleId).recipe;
      return recipe ? { recipe, ...(isSaved && { recipeId: scheduleId }) } : {};
    },

    async 'schedules/allow'(params) {
      const { scheduleId, ...consent } = consentRecord.extend(ofSchedule.shape).parse(params);
      jobs.allow(scheduleId, consent);
      jobs.noteChanged(scheduleId, false);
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
      return {
        running: true,
        sessionId: job.runSessionId ?? null,
        jobStartTime: isoTime(job.lastRun),
        runningDurationSeconds: Math.max(0, Math.round((Date.now() - job.lastRun) / 1_000)),
      };
    },
  };
}
