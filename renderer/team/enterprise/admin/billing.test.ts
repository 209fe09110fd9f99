/*
 * Checks the two pure functions behind the billing panel with tables of cases: which typed amounts
 * become a transfer, and which account a switch would lead to from a given state.
 */
import { expect, test } from 'vitest';
import type { EnterpriseTeam } from '../../../../shared/enterprise.ts';
import { billingChoices, checkTransfer, type TransferDirection } from './billing.ts';

/**
 * The available points are fewer than the balance on purpose: returning 10.1 must fail although
 * the balance is 20.
 */
const wallet = { balance: 20, available: 10, spent: 0, active: false };
const team = { id: 't1', name: '示例科技', wallet };
const INVALID = '请输入大于 0 的积分，最多保留 4 位小数。';
const TOO_MUCH = '划转金额超过当前可用积分。';

// Each row gives the typed text, direction, personal points, and either the resulting points or
// the error text. Returning 0.5 with 0 personal points passes because that direction looks only at
// the wallet.
test.each<[string, TransferDirection, number | undefined, number | string]>([
  ['10.1234', 'fund', 10.1234, 10.1234],
  ['0.5', 'return', 0, 0.5],
  ['100000', 'fund', undefined, 100_000],
  ['10.1', 'return', 1_000, TOO_MUCH],
  ['10.1', 'fund', 10, TOO_MUCH],
  ['0', 'fund', 10, INVALID],
  ['-1', 'fund', 10, INVALID],
  ['1.23456', 'fund', 10, INVALID],
  ['1e3', 'fund', 10, INVALID],
  ['', 'fund', 10, INVALID],
])('%j to %s with %j personal points', (typed, direction, personal, expected) => {
  const outcome = () => {
    try {
      return checkTransfer(typed, direction, team, personal).points;
    } catch (error) {
      return (error as Error).message;
    }
  };
  expect(outcome()).toBe(expected);
});

const billing = (teamId: string | null, blocked = false) => ({ teamId, name: '', blocked });

test.each([
  ['the personal account', billing(null), undefined, ['个人积分', undefined]],
  ['a choice of the enterprise', billing(null), 't1', ['个人积分', '示例科技']],
  ['a blocked personal account', billing(null, true), undefined, ['个人积分', '个人积分']],
  ['a lost enterprise', billing('gone', true), undefined, ['企业积分', undefined]],
  ['a lost enterprise, then personal', billing('gone', true), '', ['企业积分', '个人积分']],
])('where %s can be switched to', (_case, current, choice, expected) => {
  // The cast allows a fixture with only the fields that billingChoices reads.
  const teams = [team] as unknown as EnterpriseTeam[];
  const { current: paying, next } = billingChoices({ billing: current, teams }, choice);
  expect([paying.name, next?.name]).toEqual(expected);
});
