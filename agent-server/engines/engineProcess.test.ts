/*
 * Checks against a real child process that a job sent after the process was killed fails with
 * `EngineCrash`, and that the next job gets its answer from a new process.
 */
import { expect, onTestFinished, test } from 'vitest';
import { EngineCrash, EngineProcess } from './engineProcess.ts';

/**
 * Nothing aborts it, so no job here ends by cancellation.
 */
const { signal } = new AbortController();

test('an engine answers from a process of its own, and from a new one after a crash', async () => {
  const engine = new EngineProcess();
  onTestFinished(() => engine.end());
  expect(await engine.run('listTemplates', undefined, signal)).toContain('chatml');
  // The process is gone before the question, which it must not answer any more.
  process.kill(engine.pid!, 'SIGKILL');
  const lost = engine.run('listTemplates', undefined, signal);
  await expect(lost).rejects.toThrow(EngineCrash);
  expect(engine.isRunning).toBe(false);
  expect(await engine.run('listTemplates', undefined, signal)).toContain('chatml');
});
