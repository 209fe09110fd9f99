/*
 * Turns an account row and the notes about it into a list entry whose search text is built once,
 * then filters such entries by text and status and sums up the ones left for display.
 */
import type { OpsAccountRow, OpsStatus } from './opsAccounts.ts';
import type { OpsProfileNotes } from './opsNotes.ts';

export interface ListedAccount {
  readonly row: OpsAccountRow;
  readonly title: string;
  readonly subtitle: string;
  /** What a search looks through, in lower case. */
  readonly searched: string;
}

export function listAccount(row: OpsAccountRow, notes: OpsProfileNotes): ListedAccount {
  const { platform, name, matrix } = row;
  const label = matrix?.account.labelName;
  const pending = matrix?.reviews.filter(({ state }) => state === 'pending').length ?? 0;
  const { brand, owner, tags } = notes;
  // Gaps in the notes, a missing label and the `false` of a zero count stay in here until
  // `filter(Boolean)` drops them, so no stray separator shows.
  const details = [platform, brand, owner, tags, label, pending > 0 && `${pending} 项待审`];
  return {
    row,
    title: notes.alias || name,
    subtitle: details.filter(Boolean).join(' · '),
    searched: [platform, name, label, ...Object.values(notes)].join(' ').toLowerCase(),
  };
}

export function filterAccounts(
  accounts: readonly ListedAccount[],
  query: string,
  status: OpsStatus | '',
): ListedAccount[] {
  // A blank query becomes '', which every string includes, so then only the status narrows the
  // list.
  const wanted = query.trim().toLowerCase();
  return accounts.filter(
    ({ row, searched }) => (!status || row.status === status) && searched.includes(wanted),
  );
}

export function describeCounts(shown: readonly ListedAccount[]): string {
  const warned = shown.filter(
    ({ row: { status } }) => status === '即将到期' || status === '已失效',
  );
  return `共 ${shown.length} 项 · ${warned.length} 项授权提醒`;
}
