/*
 * Lets the user pick one or several accounts from a paged list. The chosen accounts belong to the
 * parent: they come in as values, and each pick or removal hands a whole new list to onPick. As
 * they are held apart from the loaded page, turning the page does not lose them.
 */
import { X } from 'lucide-react';
import type { MatrixAccount, MatrixAccountType } from '../../../../shared/matrix.ts';
import { Button } from '../../../shell/ui/Button.tsx';
import { Select } from '../../../shell/ui/Select.tsx';
import { MatrixPager } from '../MatrixPager.tsx';
import { useMatrixPagedQuery } from '../matrixQueries.ts';
import { MatrixQueryStatus } from '../MatrixQueryStatus.tsx';
import { hasPublishQuota } from '../matrixRecords.ts';
import { accountTypes } from './accountTypes.ts';

interface MatrixAccountPickerProps {
  type?: MatrixAccountType;
  values: readonly MatrixAccount[];
  onPick: (accounts: readonly MatrixAccount[]) => void;
  /**
   * Without it, a pick replaces the account chosen before.
   */
  multi?: boolean;
}

/** Chooses among the accounts that may publish. */
export function MatrixAccountPicker({
  type = 1,
  values,
  onPick,
  multi = false,
}: MatrixAccountPickerProps) {
  const { name, operation } = accountTypes[type];
  const query = useMatrixPagedQuery(operation);
  const page = query.data ?? query.former;
  // Filters only the page at hand, so nothing may be offered here while another page has accounts
  // that can publish. The pager is therefore shown whenever there is more than one page, even if
  // this list is empty.
  const offered = page?.records.filter(hasPublishQuota) ?? [];
  // Compares by authId, because the same account can come as a new object when a page is loaded
  // again.
  const isChosen = ({ authId }: MatrixAccount) => values.some((value) => value.authId === authId);

  function pick(authId: string): void {
    const account = offered.find((entry) => entry.authId === authId);
    // An id that is not on offer or is already chosen changes nothing, so values never gets the
    // same account twice from here.
    if (!account || isChosen(account)) return;
    // With A chosen, picking B hands over [A, B] when multi is set and [B] otherwise.
    onPick(multi ? [...values, account] : [account]);
  }

  return (
    <div className="grid gap-2 text-sm">
      <Select
        aria-label="选择发布账号"
        className="h-8 text-sm"
        placeholder={`选择${name}账号`}
        value={null}
        options={offered.map((account) => ({
          value: account.authId,
          label: `@${account.username}`,
          disabled: isChosen(account),
        }))}
        onValueChange={pick}
      />
      {values.length > 0 && (
        <div className="flex flex-wrap gap-1">
          {values.map(({ authId, username }) => (
            <Button
              key={authId}
              size="xs"
              variant="secondary"
              className="max-w-full"
              aria-label={`移除 @${username}`}
              onClick={() => onPick(values.filter((value) => value.authId !== authId))}
            >
              <span className="truncate">@{username}</span>
              <X aria-hidden />
            </Button>
          ))}
        </div>
      )}
      <MatrixQueryStatus
        query={query}
        empty={page !== undefined && offered.length === 0}
        text="本页暂无可发布的授权账号"
      />
      {(page?.pages ?? 1) > 1 && <MatrixPager query={query} />}
    </div>
  );
}
