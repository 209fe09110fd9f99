import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import type { LanguagePackIssue } from '../../../shared/files.ts';

const CHECK_LIMIT_MS = 10_000;

/** Runs a checker on one text, in a thread of its own that is gone afterwards. */
export async function runSyntaxCheck(
  program: string,
  ext: string,
  text: string,
): Promise<LanguagePackIssue[]> {
  const worker = new Worker(program, {
    eval: true,
    env: {},
    execArgv: [],
    resourceLimits: { maxOldGenerationSizeMb: 160, stackSizeMb: 4 },
  });
  const over = new AbortController();
  const timer = setTimeout(() => over.abort(), CHECK_LIMIT_MS);
  // An error without a listener, also one after the answer, would end the core.
  worker.on('error', () => over.abort());
  worker.on('exit', () => over.abort());
  worker.postMessage({ ext, text });
  const [answer] = await once(worker, 'message', { signal: over.signal }).catch(() => []);
  clearTimeout(timer);
  await worker.terminate();
  if (!Array.isArray(answer)) throw new Error('语法检查未完成，请精简文件后再试。');
  return answer as LanguagePackIssue[];
}
