/*
 * Passes a session's media request on to the service that its provider names, after checking that
 * the operation is known. Orders run under a guard that admits one per owner at a time, while
 * listing and status requests go straight through. The cloud's images offer no status, so that
 * request ends in the refusal for unsupported channels.
 */
import type { SessionCall } from '../../cloud/workbench/calls.ts';
import type { MediaGenerationResult } from './contracts.ts';
import { runSorvelMedia } from './sorvelMedia.ts';

/** The accounts for which something is being ordered. */
const ordering = new Set<string>();

async function withoutRepeat<T>(owner: string, work: () => Promise<T>): Promise<T> {
  if (ordering.has(owner)) throw new Error('已有生成请求正在提交，请勿重复操作。');
  // Entered before any await, so a second call for the same owner fails at once instead of
  // waiting.
  ordering.add(owner);
  try {
    return await work();
  } finally {
    ordering.delete(owner);
  }
}

/** Lists models, orders one picture or video after the user's consent, or tells how an order is. */
export async function runMediaGeneration({
  owner,
  token,
  operation,
  payload: { provider, ...request },
  assertActive,
}: SessionCall): Promise<MediaGenerationResult> {
  // Turns a check that throws into a yes or no, which lets each service refuse in its own words.
  const isActive = () => {
    try {
      assertActive();
      return true;
    } catch {
      return false;
    }
  };
  const run = async () => {
    const isOffered = operation === 'catalog' || operation === 'generate';
    const isPicture = operation === 'catalog' || request['kind'] === 'image';
    if (provider === 'orvane' && isOffered && isPicture) {
      const { generateCloudImage } = await import('./cloudImages.ts');
      return generateCloudImage(token, operation, request, isActive);
    }
    if (provider === 'sorvel') return runSorvelMedia(owner, operation, request, isActive);
    throw new Error('当前渠道未开通该生成能力。');
  };
  if (!['catalog', 'generate', 'status'].includes(operation)) throw new Error('操作不可用。');
  return operation === 'generate' ? withoutRepeat(owner, run) : run();
}
