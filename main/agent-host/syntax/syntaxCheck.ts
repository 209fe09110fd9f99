/*
 * Runs a checker program through `coreProcesses` for at most ten seconds; a failure, a timeout and
 * an answer that is no list all end in the same error.
 */
import type { LanguagePackIssue } from '../../../shared/files.ts';
import { coreProcesses } from '../../files/jobs/coreProcesses.ts';

const CHECK_LIMIT_MS = 10_000;

export async function runSyntaxCheck(
  program: string,
  ext: string,
  text: string,
): Promise<LanguagePackIssue[]> {
  const limit = AbortSignal.timeout(CHECK_LIMIT_MS);
  const answer = await coreProcesses
    .run('checkSyntax', [program, ext, text], limit)
    .catch(() => undefined);
  if (!Array.isArray(answer)) throw new Error('语法检查未完成，请精简文件后再试。');
  return answer as LanguagePackIssue[];
}
