import type { JsonRecord } from '../../lib/checks.ts';
import { type Planning, SorvelError, type SorvelPlan } from './contracts.ts';

/** Has the user choose workflow and GPU, and completes `args` with the choice. */
export async function planDigitalHumanJob(
  _tool: string,
  _args: JsonRecord,
  _planning: Planning,
): Promise<SorvelPlan> {
  throw new SorvelError('数字人任务还不能使用，未提交。');
}
