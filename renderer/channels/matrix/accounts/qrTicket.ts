import type { MatrixQrTicket } from '../../../../shared/matrix.ts';
import { isPngDataUrl } from '../../../lib/dataUrl.ts';
import { matrixRequest } from '../matrixRequest.ts';

/** Without a `qr` the administrator has not issued a link. A malformed code is never shown. */
export async function fetchQrTicket(account: string, scope: string): Promise<MatrixQrTicket> {
  const ticket = await matrixRequest(account, 'qr', { scope });
  if (ticket?.qr && !(isPngDataUrl(ticket.qr) && Number.isFinite(ticket.expiresAt))) {
    throw new Error('授权二维码格式异常，请联系管理员。');
  }
  return ticket;
}

export const secondsLeft = (expiresAt: number): number =>
  Math.max(0, Math.ceil(expiresAt - Date.now() / 1_000));
