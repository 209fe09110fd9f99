/** The matrix spaces: one for each account and each enterprise, with all that is published there. */
import { Refusal, type Service } from '../contract.ts';
import { type Billing, billingOf, checkBilling } from '../enterprise/billing.ts';
import { roleIn } from '../enterprise/teams.ts';
import type { Account } from '../state.ts';
import type { MatrixSpace } from './records.ts';
import { seedSpace } from './seed.ts';

/** A space as one of its members sees it. */
export interface OpenSpace {
  scope: string;
  name: string;
  canManage: boolean;
  account: Account;
  billing: Billing;
  space: MatrixSpace;
}

/** Whoever pays for the account's calls also owns the space that it works in. */
export function openSpace(service: Service, account: Account): OpenSpace {
  const billing = billingOf(service, account);
  if (billing.blocked) checkBilling(billing);
  const { team, name } = billing;
  const scope = team ? `team:${team.id}` : `user:${account.id}`;
  const { spaces } = service.state.section('matrix', {
    spaces: {} as { [scope: string]: MatrixSpace },
  });
  const space = (spaces[scope] ??= seedSpace(service, account, team));
  const canManage = !team || roleIn(team, account) === 'owner';
  return { scope, name, canManage, account, billing, space };
}

export function checkManager({ canManage }: OpenSpace): void {
  if (!canManage) throw new Refusal(403, '只有空间负责人可以进行此操作。');
}
