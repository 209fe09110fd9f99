import { Refusal, type Service } from '../contract.ts';
import type { Account, Purse, UsageEntry } from '../state.ts';
import { allTeams, roleIn, type Team } from './teams.ts';

/** Who pays for the model calls of an account. */
export interface Billing {
  /** Null for the personal points. */
  teamId: string | null;
  name: string;
  /** The account has left the enterprise: it must choose anew before it can go on. */
  blocked: boolean;
  purse: Purse;
  team: Team | null;
}

const choiceOf = ({ state }: Service, account: Account) =>
  state.section('billing', { teamId: null as string | null }, account);

/** Save the state afterwards. */
export function chooseBilling(service: Service, account: Account, teamId: string | null): void {
  choiceOf(service, account).teamId = teamId;
}

export function billingOf(service: Service, account: Account): Billing {
  const { teamId } = choiceOf(service, account);
  if (teamId === null) {
    return { teamId, name: '个人空间', blocked: false, purse: account, team: null };
  }
  const team = allTeams(service).find(({ id }) => id === teamId);
  if (!team) throw new Error(`No enterprise ${teamId}`);
  const blocked = roleIn(team, account) === undefined;
  return { teamId, name: team.name, blocked, purse: team.wallet, team };
}

/** What a client is told: a member who has left learns no balance. */
export function billingRecord({ teamId, name, blocked }: Billing) {
  return { teamId, name, blocked };
}

export const quotaOf = ({ blocked, purse }: Billing): number => (blocked ? 0 : purse.quota);

/** Refuses a call that nobody would pay for. An empty wallet never falls back on personal points. */
export function checkBilling(billing: Billing, quota = 0, status = 403): void {
  if (billing.blocked)
    throw new Refusal(403, '当前计费账户不可用，请切换计费账户。', 'billing_blocked');
  if (billing.purse.quota > 0 && billing.purse.quota >= quota) return;
  const message = billing.team ? '企业积分不足' : '积分不足';
  throw new Refusal(status, message, 'insufficient_user_quota');
}

/** Takes what a call has cost from whoever was to pay when it began. */
export function chargeCall(
  { state }: Service,
  account: Account,
  { purse, team }: Billing,
  entry: Omit<UsageEntry, 'id' | 'accountId' | 'created_at'>,
): void {
  if (team) {
    const before = team.spent[account.id] ?? 0;
    team.spent[account.id] = before + Math.min(purse.quota, entry.quota);
  }
  state.charge(account, entry, purse);
}
