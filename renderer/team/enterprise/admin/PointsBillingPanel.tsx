/*
 * Shows the personal and enterprise balances, switches the account that pays for model requests,
 * and lets an owner move points between the two. The figures come from the listing and the team
 * passed in; billingChoices and checkTransfer hold the rules, and the components hold only what
 * the user has picked so far. A switch is sent straight from its form. A transfer takes two steps:
 * the typed amount is checked into a pending transfer, which is then shown for confirmation and
 * sent from there.
 */
import { useState } from 'react';
import type { EnterpriseListing, EnterpriseTeam } from '../../../../shared/enterprise.ts';
import { Disclosure } from '../../../shell/ui/Disclosure.tsx';
import { useStore } from '../../../lib/store.ts';
import { Badge } from '../../../shell/ui/Badge.tsx';
import { Button } from '../../../shell/ui/Button.tsx';
import { Field } from '../../../shell/ui/Field.tsx';
import { Input } from '../../../shell/ui/Input.tsx';
import { Select } from '../../../shell/ui/Select.tsx';
import { formatPoints } from '../enterpriseTexts.ts';
import { KnowledgeForm } from '../KnowledgeForm.tsx';
import { isLocked, type KnowledgeScreen } from '../knowledgeScreen.ts';
import {
  billingChoices,
  checkTransfer,
  type PendingTransfer,
  type TransferDirection,
} from './billing.ts';

interface PointsBillingPanelProps {
  screen: KnowledgeScreen;
  listing: EnterpriseListing;
  team: EnterpriseTeam | undefined;
}

/** What there is to spend, who pays for the models, and an owner's transfers. */
export function PointsBillingPanel({ screen, listing, team }: PointsBillingPanelProps) {
  // Undefined both without a team and for a team that has no wallet. Either way the enterprise
  // figures and the transfer section drop out, and the personal balance and the billing switch
  // remain.
  const wallet = team?.wallet;
  return (
    <section aria-label="积分与计费账户" className="rounded-lg border px-4 py-3.5">
      <p className="text-xs text-text-tertiary">额度与计费</p>
      <h2 className="flex items-center gap-2 text-md font-semibold">
        积分与计费账户
        {wallet?.active && <Badge tone="success">正在使用该企业额度</Badge>}
      </h2>
      <dl className="grid gap-x-6 gap-y-3 py-3 @sm:grid-cols-2 @2xl:grid-cols-4">
        <Balance name="个人余额" points={listing.personalBalance} />
        {wallet && (
          <>
            <Balance name={`共享余额 · ${team.name}`} points={wallet.balance} />
            <Balance name="企业可用积分" points={wallet.available} />
            <Balance name="企业累计使用" points={wallet.spent} />
          </>
        )}
      </dl>
      <BillingSwitch screen={screen} listing={listing} />
      {wallet && team.role === 'owner' && (
        <div className="mt-3 border-t pt-2">
          <Disclosure summary="管理企业共享积分" className="text-text-primary">
            <SharedPoints screen={screen} team={team} personalBalance={listing.personalBalance} />
          </Disclosure>
        </div>
      )}
    </section>
  );
}

/**
 * Takes undefined on purpose: formatPoints turns it into a dash, so an unknown balance does not
 * read as zero.
 */
function Balance({ name, points }: { name: string; points: number | undefined }) {
  return (
    <div className="min-w-0">
      <dt className="truncate text-xs text-text-secondary" title={name}>
        {name}
      </dt>
      <dd className="text-lg font-semibold tabular-nums">{formatPoints(points)}</dd>
    </div>
  );
}

/** The field takes an empty value for none. */
const PERSONAL = 'personal';

/**
 * Select gets PERSONAL where the rest of the code uses an empty id, and the change handler maps it
 * back. An account that pays but is no longer among the wallets is listed as a disabled option, so
 * the field can still show the current value.
 */
function BillingSwitch({
  screen,
  listing,
}: {
  screen: KnowledgeScreen;
  listing: EnterpriseListing;
}) {
  const locked = useStore(screen.state, isLocked);
  // Three cases matter here: undefined means nothing was picked and the field follows the current
  // account, '' means the personal points, and anything else is an enterprise id. With 't1'
  // paying, picking the personal option stores '', which makes next the personal account. Testing
  // this value for truthiness would lose that choice.
  const [choice, setChoice] = useState<string>();
  // Worked out anew on each render, so a changed listing is reflected at once, even under a choice
  // already made.
  const { current, isBlocked, lost, wallets, chosenId, next } = billingChoices(listing, choice);
  return (
    <KnowledgeForm
      screen={screen}
      className="grid gap-2 border-t pt-3"
      onSubmit={async () => {
        // The same condition disables the button. Here it also assures the lines below that there
        // is a target.
        if (!next) return;
        // The personal account has the empty id, which is sent as null; an enterprise sends its
        // own id.
        const parameters = { teamId: next.id || null };
        const success = `计费账户已切换为「${next.name}」。`;
        await screen.mutateEnterprise('billing', parameters, success);
        // Lets the field follow the listing again. A rejected switch does not get this far, so the
        // choice stays selected.
        setChoice(undefined);
      }}
    >
      <p>
        当前计费账户：<b>{current.name}</b>
      </p>
      {isBlocked && (
        <output className="text-text-warning">
          当前计费账户不可用。请切换回个人积分，或选择其他可用企业。
        </output>
      )}
      <div className="flex flex-wrap items-center gap-2">
        <Select
          aria-label="选择模型计费账户"
          className="h-8 max-w-80 flex-1 basis-48 text-sm"
          disabled={locked}
          value={chosenId || PERSONAL}
          onValueChange={(id) => setChoice(id === PERSONAL ? '' : id)}
          options={[
            { value: PERSONAL, label: '个人积分' },
            ...(lost ? [{ value: lost.id, label: `${lost.name}（不可用）`, disabled: true }] : []),
            ...wallets.map(({ id, name }) => ({ value: id, label: `${name} · 企业共享积分` })),
          ]}
        />
        <Button type="submit" size="sm" disabled={locked || !next}>
          切换计费账户
        </Button>
      </div>
      <p className="text-xs text-pretty text-text-secondary">
        切换会影响该账号在所有设备上的新模型请求。企业额度不足时，请求会停止，不会扣除个人积分。
      </p>
    </KnowledgeForm>
  );
}

/**
 * The const assertion keeps the values as the literals 'fund' and 'return' and not plain strings,
 * as setDirection needs.
 */
const directions = [
  { value: 'fund', label: '个人划入企业' },
  { value: 'return', label: '企业退回个人' },
] as const;

interface SharedPointsProps {
  screen: KnowledgeScreen;
  team: EnterpriseTeam;
  /**
   * When undefined, checkTransfer applies no upper limit to a 'fund' transfer; it does not treat
   * the balance as zero.
   */
  personalBalance: number | undefined;
}

/**
 * Renders either the form or the confirmation, depending on pending. The direction is kept at this
 * level and survives the change between them, while the amount belongs to the form, which is
 * unmounted: after a cancel the direction is still chosen and the points must be typed again.
 */
function SharedPoints({ screen, team, personalBalance }: SharedPointsProps) {
  const locked = useStore(screen.state, isLocked);
  const [direction, setDirection] = useState<TransferDirection>('fund');
  // A snapshot made by checkTransfer, including its requestId. It is not checked again on
  // confirmation, even if the balances have changed since. Cancelling and submitting again creates
  // a new requestId and therefore counts as a different transfer.
  const [pending, setPending] = useState<PendingTransfer>();
  return (
    <div className="grid gap-3 py-2">
      <p className="text-xs text-pretty text-text-secondary">
        从管理员个人账户划入企业积分，或将尚未占用的企业积分退回管理员个人账户。
      </p>
      {pending ? (
        <Confirmation
          screen={screen}
          teamName={team.name}
          transfer={pending}
          onClose={() => setPending(undefined)}
        />
      ) : (
        <KnowledgeForm
          screen={screen}
          className="flex flex-wrap items-end gap-2"
          onSubmit={(read) =>
            setPending(checkTransfer(read('points').trim(), direction, team, personalBalance))
          }
        >
          <Field label="划转方向" className="w-40">
            <Select
              aria-label="划转方向"
              options={directions}
              value={direction}
              onValueChange={setDirection}
            />
          </Field>
          <Field label="划转积分" className="w-40">
            <Input
              name="points"
              required
              inputMode="decimal"
              autoComplete="off"
              placeholder="输入积分"
            />
          </Field>
          <Button type="submit" variant="outline" disabled={locked}>
            核对划转
          </Button>
        </KnowledgeForm>
      )}
    </div>
  );
}

interface ConfirmationProps {
  screen: KnowledgeScreen;
  teamName: string;
  transfer: PendingTransfer;
  onClose: () => void;
}

function Confirmation({ screen, teamName, transfer, onClose }: ConfirmationProps) {
  const locked = useStore(screen.state, isLocked);
  // Wrapped in runExclusive because this starts from a plain button and not from a KnowledgeForm's
  // submit.
  const confirm = () =>
    screen.runExclusive(async () => {
      // The pending object is sent whole and unchanged. If this rejects, onClose is skipped and
      // the panel stays, so a second click repeats the same requestId; building a fresh transfer
      // here would lose the protection against moving the points twice.
      await screen.mutateEnterprise('transfer', transfer, '积分划转成功。');
      onClose();
    });
  return (
    <section
      aria-label="确认企业积分划转"
      className="flex flex-wrap items-center gap-3 rounded-md bg-attention p-3"
    >
      <div className="min-w-0 flex-1 basis-48">
        <p className="font-semibold">
          {transfer.direction === 'fund' ? '个人积分 → 企业' : '企业 → 管理员个人积分'}
        </p>
        <p className="wrap-anywhere tabular-nums">
          {teamName} · {formatPoints(transfer.points)}
        </p>
      </div>
      <Button variant="outline" size="sm" disabled={locked} onClick={onClose}>
        取消
      </Button>
      <Button size="sm" disabled={locked} onClick={() => void confirm()}>
        确认划转
      </Button>
    </section>
  );
}
