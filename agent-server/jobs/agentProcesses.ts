import { dirname, extname, join } from 'node:path';
import { isSea } from 'node:sea';
import { toolsLayout } from '../../shared/toolsFolder.ts';
import type { AgentJobs } from './agentJobs.ts';
import { JobProcesses } from './jobProcess.ts';

/** The program lies beside this file among the sources, and beside every piece of the bundle. */
const program = new URL(`agentJobs${extname(import.meta.url)}`, import.meta.url);
/** A single executable runs nothing but its own program, and has a Node beside it. */
const node = isSea()
  ? join(dirname(process.execPath), toolsLayout(process.platform).runtime)
  : process.execPath;

export const agentProcesses = new JobProcesses<AgentJobs>(program, node);
