/*
 * Works out a publishing task's status from its age whenever it is read, so no timer has to move
 * it, and shapes tasks for replies. A stored fixedStatus overrides the clock.
 */
import { type MatrixTask, millisecondsOf, utcText } from './records.ts';

const STEP_MS = 20_000;
const checkSteps = [100, 200];
const WAITING = 300;
const PUBLISHING = 350;
export const PUBLISHED = 500;
export const STOPPED = 800;

/** A task moves by the clock alone: two checks, the wait for its time, then the publication. */
export function statusOf(task: MatrixTask, now: number): number {
  if (task.fixedStatus !== undefined) return task.fixedStatus;
  const checked = checkSteps[Math.floor((now - task.createdAt) / STEP_MS)];
  if (checked !== undefined) return checked;
  const scheduled = task.scheduledReleaseTime ? millisecondsOf(task.scheduledReleaseTime) : 0;
  // Unscheduled, a task waits at 300 from 40 s, is at 350 from 60 s and at 500 from 80 s. A
  // schedule later than 60 s after creation moves the last two; an earlier one changes nothing.
  const released = Math.max(scheduled, task.createdAt + STEP_MS * 3);
  if (now < released) return WAITING;
  return now < released + STEP_MS ? PUBLISHING : PUBLISHED;
}

export const canStop = (task: MatrixTask, now: number): boolean => statusOf(task, now) < PUBLISHING;

export function taskRecord(task: MatrixTask, username: string | undefined, now: number) {
  const { taskId, kind, authId, title, scheduledReleaseTime, createdAt, errorMessage } = task;
  return {
    taskId,
    status: statusOf(task, now),
    [kind === 'video' ? 'videoTitle' : 'postTitle']: title,
    username,
    authId,
    scheduledReleaseTime,
    createTime: utcText(createdAt),
    errorMessage,
  };
}
