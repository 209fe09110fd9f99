/*
 * Draws one authorised account with its quota badge and, for whoever may manage the space, a
 * select that assigns a label. The row keeps no state: a choice goes out through changeLabels, and
 * the select takes its value from account.labelId, so it follows what the parent passes down.
 */
import { memo } from 'react';
import type { MatrixAccount, MatrixAccountType, MatrixLabel } from '../../../../shared/matrix.ts';
import { Badge } from '../../../shell/ui/Badge.tsx';
import { Select } from '../../../shell/ui/Select.tsx';
import { formatMatrixUtcTime, hasPublishQuota } from '../matrixRecords.ts';
import { useMatrixWorkspace } from '../matrixWorkspace.ts';
import { AccountPicture } from './AccountPicture.tsx';

interface AccountRowProps {
  account: MatrixAccount;
  /**
   * Goes out as authType with an assignment, so it must be the type whose list this account came
   * from.
   */
  type: MatrixAccountType;
  /** Undefined until they are loaded. */
  labels: readonly MatrixLabel[] | undefined;
  /**
   * Resolves to whether the change went through; the row itself does not use the answer.
   */
  changeLabels: (operation: 'label_assign', payload: object) => Promise<boolean>;
}

/**
 * memo spares a row only while all four props keep their identity, so the parent must pass the
 * same changeLabels each time and not a new closure.
 */
export const AccountRow = memo(function AccountRow({
  account,
  type,
  labels,
  changeLabels,
}: AccountRowProps) {
  const { info, busy } = useMatrixWorkspace();
  // The value of the select is a string, so "no label" is '' there and null in the request:
  // choosing 无标签 sends labelId: null. Until the labels are loaded the select is disabled and shows
  // labelName, because there is no option yet that labelId could match.
  const { authId, username, avatarUrl, selectionRegion, labelId, labelName, remark } = account;
  const canPublish = hasPublishQuota(account);
  return (
    <li className="flex gap-2.5 py-2.5">
      <AccountPicture avatarUrl={avatarUrl} />
      <div className="min-w-0 flex-1">
        <div className="flex items-center gap-2">
          <span className="min-w-0 flex-1 truncate font-semibold" title={`@${username}`}>
            @{username}
          </span>
          <Badge tone={canPublish ? 'success' : 'neutral'}>
            {canPublish ? '有发布配额' : '配额不可用'}
          </Badge>
        </div>
        <p className="truncate text-xs text-text-tertiary tabular-nums select-text">
          {[selectionRegion, authId].filter(Boolean).join(' · ')}
        </p>
        {remark && (
          <p className="text-xs text-pretty wrap-anywhere text-text-secondary">{remark}</p>
        )}
        <div className="mt-1 flex min-h-7 flex-wrap items-center justify-between gap-x-2 gap-y-1 text-xs text-text-secondary">
          <span className="tabular-nums">
            {account.expiresAt && `授权截止 ${formatMatrixUtcTime(account.expiresAt)}`}
          </span>
          {info.canManage ? (
            <Select
              aria-label={`账号标签 ${username}`}
              className="h-7 w-28 px-2 text-xs"
              disabled={busy || !labels}
              value={labelId ?? ''}
              options={[
                { value: '', label: '无标签' },
                ...(labels ?? []).map((label) => ({
                  value: label.labelId,
                  label: label.labelName,
                })),
              ]}
              shownValue={labels ? undefined : labelName || '无标签'}
              onValueChange={(chosen) =>
                void changeLabels('label_assign', {
                  authType: type,
                  authId,
                  labelId: chosen || null,
                })
              }
            />
          ) : (
            labelName
          )}
        </div>
      </div>
    </li>
  );
});
