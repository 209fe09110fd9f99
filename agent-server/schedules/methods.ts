import { z } from 'zod';
import type { MethodTable } from '../contracts.ts';
import { recipeRecord } from '../recipes/recipe.ts';
import { isoTime, toSessionInfo } from '../sessions/sessionInfo.ts';
import type { SessionStore } from '../sessions/sessionStore.ts';
import type { Job, JobStore } from './jobStore.ts';

const ofSchedule = z.object({ scheduleId: z.string() });

/** A job as windows know it. */
function toRecord(jobs: JobStore, { id, recipe, cron, paused, lastRun, runSessionId }: Job) {
  const isRunning = jobs.isRunning(id);
  return {
    id,
    source: recipe ? '' : id,
    cron,
    paused,
    currentlyRunning: isRunning,
    ...(lastRun !== undefined && { lastRun: isoTime(lastRun) }),
    ...(isRunning && lastRun !== undefined && { jobStartTime: isoTime(lastRun) }),
    ...(isRunning && runSessionId && { currentSessionId: runSessionId }),
  };
}

export function scheduleMethods(jobs: JobStore, store: SessionStore): MethodTable {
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
      });
      const { id, recipe, cron } = record.parse(params);
      return { job: toRecord(jobs, jobs.create(id, cron, recipe)) };
    },

    async 'schedules/delete'(params) {
      jobs.delete(ofSchedule.parse(params).scheduleId);
    },

    async 'schedules/pause'(params) {
      jobs.pause(ofSchedule.parse(params).scheduleId, true);
    },

    async 'schedules/unpause'(params) {
      jobs.pause(ofSchedule.parse(params).scheduleId, false);
    },

    async 'schedules/update'(params) {
      const { scheduleId, cron } = ofSchedule.extend({ cron: z.string() }).parse(params);
      return { job: toRecord(jobs, jobs.changeCron(scheduleId, cron)) };
    },
  };
}
