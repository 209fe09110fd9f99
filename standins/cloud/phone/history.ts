/*
 * Keeps one list of project and task names for each account; a newly sent list replaces the
 * previous one as a whole.
 */
import type { Data, Service } from '../contract.ts';
import type { Account } from '../state.ts';

/** The names of projects and tasks that a computer has sent. */
export interface HistoryList {
  groups: string[];
  items: { group: number; title: string; time: number }[];
}

export const phoneHistoryOf = ({ state }: Service, account: Account): HistoryList =>
  state.section('phoneHistory', { groups: [], items: [] } as HistoryList, account);

export function replaceHistory(
  service: Service,
  account: Account,
  { groups, items }: Data,
): object {
  // Changes the stored object in place, as this relies on section() handing out the one that
  // save() writes.
  Object.assign(phoneHistoryOf(service, account), { groups, items });
  service.state.save();
  return {};
}
