import type { ChildProcess } from 'node:child_process';
import { existsSync, statSync } from 'node:fs';
import type { Readable } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import { z } from 'zod';
import { commandEnvironment } from '../../config/environment.ts';
import { LONGEST_WAIT_SECONDS } from '../../config/records.ts';
import { type ToolCallContext, type ToolOutcome, TURN_ENDED } from '../../contracts.ts';
import { ownTool, text } from '../ownTools.ts';
import { endGroup, groupLives, spawnGroup } from '../processGroup.ts';
import { CommandOutput } from './commandOutput.ts';
import { OutputFile } from './outputFile.ts';
import { inspectPath, resolvePath } from './places.ts';

/** How long the output of an ended command is waited for; less when others are known to hold it. */
const DRAIN_MS = 2_000;
const SHARED_DRAIN_MS = 150;

/** `||` is none. */
const PIPE = /(?<!\|)\|(?!\|)/;

const shell = findShell();

const input = z.object({
  command: z.string().min(1).describe(`Runs in ${shell.name}, without a terminal or any input`),
  cwd: z.string().optional().describe('Folder to run in; the working folder when left out'),
  timeout: z.number().positive().optional().describe('Ends the command after this many seconds'),
});

/** Runs commands and knows which of them left programs running. */
export function createShell(idleSeconds: number) {
  const left = new Set<ChildProcess>();
  const forgetEnded = () => {
    for (const child of left) if (!groupLives(child)) left.delete(child);
  };
  return {
    isBusy(): boolean {
      forgetEnded();
      return left.size > 0;
    },
    tool: ownTool({
      name: 'shell',
      description:
        'Run a shell command and return its output; a long one goes to a file that the result ' +
        `names. A command that is silent for ${idleSeconds} s is handed back still running. It ` +
        'and programs started in the background run on until the session is closed.',
      input,
      readOnly: false,
      inspect: async ({ cwd }, workingDir) => (cwd ? inspectPath(cwd, workingDir) : {}),
      async run({ command, cwd, timeout }, context) {
        forgetEnded();
        const folder =
          cwd === undefined ? context.workingDir : resolvePath(cwd, context.workingDir);
        if (!statSync(folder).isDirectory()) throw new Error(`${folder} is not a folder.`);
        const limit =
          timeout === undefined
            ? { idle: idleSeconds }
            : { total: Math.min(timeout, LONGEST_WAIT_SECONDS) };
        const { child, outcome } = await runCommand(command, folder, limit, context);
        if (groupLives(child)) left.add(child);
        return outcome;
      },
    }),
    async close(): Promise<void> {
      await Promise.all([...left].map(endGroup));
    },
  };
}

async function runCommand(
  command: string,
  folder: string,
  limit: { idle: number } | { total: number },
  context: ToolCallContext,
): Promise<{ child: ChildProcess; outcome: ToolOutcome }> {
  const { signal, sessionId } = context;
  signal.throwIfAborted();
  const args = [...shell.args, shell.prelude + command];
  const { child, stdout, stderr } = await spawnGroup(shell.program, args, folder, {
    // Else what a script prints comes only at its end, and never when it is ended before. Before a
    // pipe this would end the script as soon as `head` has seen enough.
    ...(!PIPE.test(command) && { PYTHONUNBUFFERED: '1' }),
    ...commandEnvironment(),
  });
  const pid = child.pid ?? 0;
  const output = new CommandOutput(
    (notification) => context.notify(notification),
    () => new OutputFile(sessionId, pid),
  );
  let stopped = '';
  const stop = (reason: string) => {
    if (stopped !== '') return;
    stopped = reason;
    void endGroup(child);
  };
  let isHandedBack = false;
  const cancel = () => {
    // At its end a turn stops only what it still waits for.
    if (!isHandedBack || signal.reason !== TURN_ENDED) stop('Cancelled.');
  };
  signal.addEventListener('abort', cancel);
  if (signal.aborted) cancel();
  const silence = Promise.withResolvers<undefined>();
  const timer =
    'total' in limit
      ? setTimeout(() => stop(`Ended after ${limit.total} s.`), limit.total * 1000)
      : setTimeout(() => silence.resolve(undefined), limit.idle * 1000);
  const gather = (name: 'stdout' | 'stderr', stream: Readable) => {
    stream.on('error', () => undefined);
    stream.on('data', (bytes: Buffer) => {
      if ('idle' in limit) timer.refresh();
      output.add(name, bytes);
    });
    return new Promise((resolve) => stream.once('close', resolve));
  };
  const closed = Promise.all([gather('stdout', stdout), gather('stderr', stderr)]);
  const ended = endOf(child, closed);
  const written = ended.then(async ({ problem }) => {
    signal.removeEventListener('abort', cancel);
    if (isHandedBack) output.note(`[${stopped || problem || 'Exit code 0.'}]`);
    await closed;
    output.end();
  });
  const end = await Promise.race([ended, silence.promise]);
  clearTimeout(timer);
  output.hide();
  isHandedBack = end === undefined;
  const problem = stopped || end?.problem || '';
  const notes = [problem];
  if (end?.isClosed) await written;
  else if (!end) notes.push(describeRunning(pid, output.goOnInFile()));
  else if (!stopped)
    notes.unshift(`[Output of programs in the background: ${output.goOnInFile()}]`);
  const shown = [output.text(), ...notes].filter((part) => part !== '').join('\n');
  return { child, outcome: { content: [text(shown || 'No output.')], failed: problem !== '' } };
}

function describeRunning(pid: number, file: string): string {
  const how = process.platform === 'win32' ? `taskkill /t /f /pid ${pid}` : `kill -- -${pid}`;
  return `[Still running as process ${pid}; \`${how}\` ends it. More output and the exit code: ${file}]`;
}

/** What went wrong, an empty text for nothing, and whether all output has come. */
async function endOf(child: ChildProcess, closed: Promise<unknown>) {
  const problem = await new Promise<string>((resolve) => {
    child.once('exit', (code, signal) => {
      if (signal) resolve(`Ended by ${signal}.`);
      else resolve(code === 0 ? '' : `Exit code ${code}.`);
    });
  });
  const isShared = process.platform !== 'win32' && groupLives(child);
  const patience = sleep(isShared ? SHARED_DRAIN_MS : DRAIN_MS, false);
  const isClosed = await Promise.race([closed.then(() => true), patience]);
  return { problem, isClosed };
}

interface Shell {
  name: string;
  program: string;
  args: string[];
  /** Stands before each command. */
  prelude: string;
}

function findShell(): Shell {
  if (process.platform === 'win32') {
    // PowerShell takes `npm` for `npm.ps1`, and by itself refuses to run any script.
    const policy = ['-ExecutionPolicy', 'Bypass'];
    const args = ['-NoProfile', '-NonInteractive', ...policy, '-Command'];
    // Otherwise texts come and go in the code page of the system's language, or as plain ASCII.
    const prelude =
      'try { [Console]::OutputEncoding = $OutputEncoding = New-Object Text.UTF8Encoding $false } catch {}; ';
    const name = 'Windows PowerShell 5.1, no && or ||';
    return { name, program: 'powershell.exe', args, prelude };
  }
  const bash = ['/bin/bash', '/usr/bin/bash'].find((path) => existsSync(path));
  const name = bash ? 'bash' : 'sh';
  return { name, program: bash ?? '/bin/sh', args: ['-c'], prelude: '' };
}
