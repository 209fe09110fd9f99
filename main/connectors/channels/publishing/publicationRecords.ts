/** The files that tell what was published, so that nothing goes out twice. */
import { hash } from 'node:crypto';
import { readSecureStore, removeSecureStore, secureStorePath } from '../../../cloud/secureStore.ts';

/** Notes all drafts that the user sent out from the page. */
export const receiptsPath = (owner: string): string => secureStorePath(owner, '-wechat-publish');

/** Notes the articles that agents sent to one official account. */
export const submissionsPath = (owner: string, appId: string): string =>
  secureStorePath(owner, `-wechat-agent-${hash('sha256', appId)}`);

/**
 * Records from another computer, or from before the system lost its key, open no more, and nothing
 * could ever be published again. Whoever connects the account anew begins without them.
 */
export async function dropUnreadableRecords(owner: string, appId: unknown): Promise<void> {
  const paths = [receiptsPath(owner)];
  if (typeof appId === 'string') paths.push(submissionsPath(owner, appId));
  for (const path of paths) await readSecureStore(path).catch(() => removeSecureStore(path));
}
