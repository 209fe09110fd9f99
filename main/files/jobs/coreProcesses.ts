import { extname } from 'node:path';
import { JobProcesses } from '../../../agent-server/jobs/jobProcess.ts';
import type { CoreJobs } from './coreJobs.ts';

/** The program lies beside this file among the sources, and beside every piece of the bundle. */
const program = new URL(`coreJobs${extname(import.meta.url)}`, import.meta.url);

export const coreProcesses = new JobProcesses<CoreJobs>(program);
