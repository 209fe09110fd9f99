import { hash } from 'node:crypto';
import { ServiceError } from '../../../cloud/serviceClient.ts';
import type { JsonObject } from '../../../../shared/jsonObject.ts';
import { WeChatApiError } from '../weChatApi.ts';
import type { WeChatAccount } from './publishingOperations.ts';

export type ReleaseMode = 'publish' | 'mass';

/** Publishes a draft, or sends it to all followers. */
export function submitDraftForRelease(
  account: WeChatAccount,
  mode: ReleaseMode,
  mediaId: string,
  leaves: () => void,
): Promise<JsonObject> {
  if (mode === 'publish') return account.call('freepublish/submit', { media_id: mediaId }, leaves);
  const payload = {
    filter: { is_to_all: true },
    msgtype: 'mpnews',
    mpnews: { media_id: mediaId },
    send_ignore_reprint: 0,
    // WeChat takes no second mass send with the same one.
    clientmsgid: hash('sha256', `${account.appId}:${mediaId}`).slice(0, 32),
  };
  return account.call('message/mass/sendall', payload, leaves);
}

/** Whether the service or WeChat has said no, and so has done nothing. */
const isRefusal = (error: unknown) =>
  error instanceof WeChatApiError || (error instanceof ServiceError && error.status === 401);

/**
 * Sends what must not be sent twice. A record of it stands before it leaves; `undo` takes that back
 * when surely nothing was done. After a lost answer the record stays.
 */
export async function sendOnce(
  send: (leaves: () => void) => Promise<JsonObject>,
  undo: (error: unknown) => Promise<void>,
): Promise<JsonObject> {
  let hasLeft = false;
  try {
    return await send(() => {
      hasLeft = true;
    });
  } catch (error) {
    if (!hasLeft || isRefusal(error)) await undo(error);
    throw error;
  }
}
