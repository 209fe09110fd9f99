import type { JsonRecord } from '../../lib/checks.ts';
import type { MediaGenerationResult } from './contracts.ts';

export async function runSorvelMedia(
  _owner: string,
  _operation: string,
  _request: JsonRecord,
  _isActive: () => boolean,
): Promise<MediaGenerationResult> {
  throw new Error('当前渠道未开通该生成能力。');
}
