/*
 * Checks the connector states through one follower, which starts as the module loads and serves
 * both tests. The second test stops it, so the order of the two matters. The bridge stubs answer
 * by account, and the switch to another account is made by changing `username` and sending a focus
 * event. `seen` collects each status shown and is emptied after each test.
 */
import { bridge } from '../../../tests/window.ts';
import { afterEach, expect, test } from 'vitest';
import { type ConnectorStatus, followConnectorStatus } from './connectorStatus.ts';
import { toggleConnector } from './connectors.ts';
import { createWorkbenchRequester } from '../../shell/workbenchRequest.ts';

let username: string | undefined = 'lin';
/**
 * `feishu` is expired and `unknown` is no connector, so of these three only `sorvel` can show as
 * paused.
 */
const paused = new Map([['lin', ['sorvel', 'feishu', 'unknown']]]);
/** Answers by operation; one that is not here fails. */
const answers: Record<string, unknown> = {
  officeStatus: {
    feishu: { state: 'expired' },
    kdocs: { state: 'expired' },
    wps365: { state: 'connected' },
  },
  status: { configured: true, account: 'wx1', state: 'expired' },
  scanStatus: { accounts: [{ account: 'one' }] },
};

bridge.orvaneGetProfile = async () => (username ? { username, balance: 0 } : null);
bridge.sorvelStatus = async () => username === 'lin';
bridge.orvaneWorkbenchRequest = async (_area, operation, parameters, account = '') => {
  if (operation === 'connectorToggle') {
    // The new list replaces the old one, so pausing `wps` also resumes `sorvel`, as the first test
    // expects.
    paused.set(account, [(parameters as { id: string }).id]);
  }
  if (operation.startsWith('connector')) return { result: { paused: paused.get(account) ?? [] } };
  return operation in answers && account === 'lin'
    ? { result: answers[operation] }
    : { error: '此版本尚未提供。' };
};

const channels = { 'wechat-publisher': 'connected', 'wecom-documents': 'connected' };

const seen: ConnectorStatus[] = [];
const stop = followConnectorStatus((status) => seen.push(status));
afterEach(() => seen.splice(0));
/**
 * Going through JSON drops connectors whose state is undefined, so they compare as absent.
 */
const last = () => JSON.parse(JSON.stringify(seen.at(-1) ?? null)) as unknown;

test('states come from every source that answers, and a pause shows only on what is connected', async () => {
  await expect
    .poll(last)
    .toEqual({ ...channels, feishu: 'expired', wps: 'connected', sorvel: 'paused' });
  await toggleConnector(createWorkbenchRequester('lin'), 'wps', false);
  await expect
    .poll(last)
    .toEqual({ ...channels, feishu: 'expired', wps: 'paused', sorvel: 'connected' });
});

test('another account begins without the states of the one before', async () => {
  username = 'chen';
  window.dispatchEvent(new Event('focus'));
  await expect.poll(() => seen.length).toBeGreaterThan(1);
  // The first status after the switch is already empty, before any source has answered for `chen`.
  expect(seen[0]).toEqual({});
  expect(last()).toEqual({});
  stop();
  seen.splice(0);
  username = 'lin';
  window.dispatchEvent(new Event('focus'));
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(seen).toEqual([]);
});
