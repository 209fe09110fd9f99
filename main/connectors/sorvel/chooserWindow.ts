import { type ModelChooserRequest, SorvelError } from './contracts.ts';

/** Answers the id of what the user has chosen, or nothing. */
export async function chooseModelOption(
  _request: ModelChooserRequest,
  _gaveUp?: AbortSignal,
): Promise<number | undefined> {
  throw new SorvelError('当前环境无法弹出视频选模窗口，未提交。');
}
