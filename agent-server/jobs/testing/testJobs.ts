/*
 * Jobs that report their process and environment names, block their thread for good, fill memory
 * with buffers or abort, each served through `answerJobs` on request.
 */
import { writeFileSync } from 'node:fs';
import { answerJobs, type JobsOf } from '../jobProgram.ts';

const jobs = {
  ids: async () => () => [process.pid, ...Object.keys(process.env)],
  spin: async () => (path: string) => {
    writeFileSync(path, String(process.pid));
    for (;;);
  },
  fillBuffers: async () => () => {
    for (const all = []; ;) all.push(Buffer.alloc(1e8, 1));
  },
  crash: async () => () => process.abort(),
};

export type TestJobs = JobsOf<typeof jobs>;

answerJobs(jobs);
