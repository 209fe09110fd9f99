import type { EnterpriseListing, EnterpriseTeam } from '../../../../shared/enterprise.ts';

export type TransferDirection = 'fund' | 'return';

/** A transfer that waits for its confirmation. Sent again, it moves the points only once. */
export interface PendingTransfer {
  readonly teamId: string;
  readonly points: number;
  readonly direction: TransferDirection;
  readonly requestId: string;
}

/** Which accounts may pay for the models; the empty id stands for the personal points. */
export function billingChoices(
  { billing, teams }: Pick<EnterpriseListing, 'billing' | 'teams'>,
  choice: string | undefined,
) {
  const personal = { id: '', name: '个人积分' };
  const wallets = teams.filter(({ wallet }) => wallet);
  const currentId = billing?.teamId ?? '';
  const teamName = teams.find(({ id }) => id === currentId)?.name;
  const current = currentId
    ? { id: currentId, name: billing?.name || teamName || '企业积分' }
    : personal;
  const isBlocked = billing?.blocked === true;
  const chosenId = choice ?? currentId;
  const chosen = [personal, ...wallets].find(({ id }) => id === chosenId);
  return {
    current,
    isBlocked,
    /** Where the current account is no longer among them, it comes with them all the same. */
    lost: currentId && !wallets.some(({ id }) => id === currentId) ? current : undefined,
    wallets,
    chosenId,
    /** Given when switching leads anywhere. */
    next: chosen && (chosenId !== currentId || (isBlocked && !chosenId)) ? chosen : undefined,
  };
}

const AMOUNT = /^\d+(\.\d{1,4})?$/;

/** The transfer that was typed in. Fails with a text for the user. */
export function checkTransfer(
  typed: string,
  direction: TransferDirection,
  { id, wallet }: Pick<EnterpriseTeam, 'id' | 'wallet'>,
  personalBalance: number | undefined,
): PendingTransfer {
  const points = AMOUNT.test(typed) ? Number(typed) : 0;
  if (!Number.isFinite(points) || points <= 0) {
    throw new Error('请输入大于 0 的积分，最多保留 4 位小数。');
  }
  const limit = direction === 'return' ? wallet?.available : personalBalance;
  if (limit !== undefined && points > limit) throw new Error('划转金额超过当前可用积分。');
  return { teamId: id, points, direction, requestId: crypto.randomUUID() };
}
