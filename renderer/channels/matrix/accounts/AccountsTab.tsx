/*
 * Lists the authorised accounts of one type, filtered by text and by label, and holds the tools
 * for labels. Type, search text and label filter live here and feed the two queries. The rows and
 * the label editor get their data as props and send their changes back through changeLabels. A
 * change that succeeds clears the label filter and refreshes the workspace.
 */
import { Tag } from 'lucide-react';
import { useCallback, useState } from 'react';
import type { MatrixAccountType } from '../../../../shared/matrix.ts';
import { useSettled } from '../../../lib/useSettled.ts';
import { classes } from '../../../shell/classes.ts';
import { Button } from '../../../shell/ui/Button.tsx';
import { FilterButton } from '../../../shell/ui/FilterButton.tsx';
import { SearchField } from '../../../shell/ui/SearchField.tsx';
import { MatrixPager } from '../MatrixPager.tsx';
import { useMatrixPagedQuery, useMatrixQuery } from '../matrixQueries.ts';
import { MatrixQueryStatus } from '../MatrixQueryStatus.tsx';
import type { ProviderOperation } from '../matrixRequest.ts';
import { useMatrixWorkspace } from '../matrixWorkspace.ts';
import { AccountRow } from './AccountRow.tsx';
import { accountTypes } from './accountTypes.ts';
import { LabelEditor } from './LabelEditor.tsx';
import { MatrixAuthorizationCard } from './MatrixAuthorizationCard.tsx';

export function AccountsTab() {
  const { info, provider, perform, refresh } = useMatrixWorkspace();
  const [type, setType] = useState<MatrixAccountType>(1);
  const [search, setSearch] = useState('');
  // Empty stands for all labels. An id is kept and not the label itself, so after a rename the new
  // name is found in the next list.
  const [labelId, setLabelId] = useState('');
  const [showsLabels, setShowsLabels] = useState(false);
  // The field shows what is typed at once, while the query gets the trimmed and settled text;
  // spaces alone filter nothing.
  const username = useSettled(search.trim());
  const labels = useMatrixQuery('labels', { authType: type });
  // A former list stands in while there is no new one, so that the filter buttons and the selects
  // in the rows keep their labels.
  const shownLabels = labels.data ?? labels.former;
  // Undefined when no label at hand has the chosen id; the button then reads 标签, and the editor
  // offers neither renaming nor deleting.
  const current = shownLabels?.find((label) => label.labelId === labelId);
  // An empty filter is left out and not sent as an empty string: with the text 'amy' and no label,
  // the filter is { username: 'amy' }.
  const accounts = useMatrixPagedQuery(accountTypes[type].operation, {
    ...(username && { username }),
    ...(labelId && { labelId }),
  });
  const page = accounts.data ?? accounts.former;

  // The same function each time: no row is drawn anew while somebody types.
  const changeLabels = useCallback(
    async (operation: ProviderOperation, payload: object): Promise<boolean> => {
      const hasChanged = await perform(
        () => provider(operation, payload),
        '更改已提交，若未显示请稍后刷新。',
      );
      if (hasChanged) {
        // The label of the filter may just have been deleted, and its id would then filter by
        // something that is gone. Creating, renaming and assigning take the same path, so they
        // lead back to all labels too.
        setLabelId('');
        // Not awaited, so the caller has its answer before the refresh is done.
        void refresh();
      }
      // On false the label editor keeps what was typed, so that the user can try again.
      return hasChanged;
    },
    [perform, provider, refresh],
  );

  return (
    <div className="grid gap-2 text-sm">
      <MatrixAuthorizationCard note="仅显示当前空间的授权账号。标签保存在 Orvane，发布时会再次核对配额。" />
      <div className="flex flex-wrap items-center gap-2">
        <div className="flex gap-1">
          {([1, 2] as const).map((choice) => (
            <FilterButton
              key={choice}
              isPressed={type === choice}
              onClick={() => {
                setType(choice);
                // Labels are asked for by type, so an id chosen under the old type must not filter
                // the new one. React draws both updates together, so no query sees the new type
                // with the old label.
                setLabelId('');
              }}
            >
              {accountTypes[choice].name}账号
            </FilterButton>
          ))}
        </div>
        {/* The name of a label leaves too little room for the search beside the buttons. */}
        <div className={classes('flex flex-1 gap-2', current ? 'min-w-52' : 'min-w-0')}>
          <SearchField
            placeholder="搜索用户名或备注"
            className="w-auto min-w-0 flex-1"
            value={search}
            onChange={setSearch}
          />
          <Button
            size="sm"
            variant="outline"
            className="max-w-28 shrink has-[>svg]:px-2"
            title={current ? `标签：${current.labelName}` : '标签'}
            aria-label={current ? `标签：${current.labelName}` : '标签'}
            aria-expanded={showsLabels}
            onClick={() => setShowsLabels(!showsLabels)}
          >
            <Tag aria-hidden />
            <span className={classes('truncate', !current && 'hidden @min-[400px]:inline')}>
              {current?.labelName ?? '标签'}
            </span>
          </Button>
        </div>
      </div>
      {/* Hidden, it keeps a half-written name. */}
      <div hidden={!showsLabels} className="grid gap-2 rounded-lg border p-2">
        <div className="flex flex-wrap gap-1">
          <FilterButton isPressed={!labelId} onClick={() => setLabelId('')}>
            全部标签
          </FilterButton>
          {shownLabels?.map((label) => (
            <FilterButton
              key={label.labelId}
              isPressed={labelId === label.labelId}
              onClick={() => setLabelId(label.labelId)}
            >
              {label.labelName} · {label.authCount}
            </FilterButton>
          ))}
        </div>
        {info.canManage && <LabelEditor key={type} current={current} changeLabels={changeLabels} />}
      </div>
      {(showsLabels || labels.error) && <MatrixQueryStatus query={labels} />}
      <div>
        <ul className="divide-y border-t">
          {page?.records
            .filter(({ subAccountId }) => !subAccountId)
            .map((account) => (
              <AccountRow
                key={account.authId}
                account={account}
                type={type}
                labels={shownLabels}
                changeLabels={changeLabels}
              />
            ))}
        </ul>
        <MatrixQueryStatus query={accounts} empty={page?.records.length === 0} />
        <MatrixPager query={accounts} />
      </div>
    </div>
  );
}
