/*
 * Merges three groups of channel actions and adapts them to the area's form, so that they receive
 * the signed-in account instead of the whole request; on a duplicate name the later group wins.
 */
import { archiveActions } from '../channels/archive.ts';
import { relayActions } from '../channels/relay.ts';
import { scanActions } from '../channels/scans.ts';
import type { Area, Data, Service } from '../contract.ts';
import type { Account } from '../state.ts';

/** Channel accounts belong to one account of the cloud each. */
export function channelAuthArea(service: Service): Area {
  const actions: { [name: string]: (owner: Account, data: Data) => unknown } = {
    ...scanActions(service),
    ...archiveActions(service),
    ...relayActions(service),
  };
  return Object.fromEntries(
    Object.entries(actions).map(([name, run]) => [name, ({ account }, data) => run(account, data)]),
  );
}
