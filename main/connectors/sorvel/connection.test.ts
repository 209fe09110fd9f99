/*
 * Tests the connection from outside, through its real pipe and its sealed file, against a double
 * of the service. They cover who gets an answer over the pipe, what a pause stops, whom a stored
 * binding belongs to, and which platforms and site addresses are accepted. Tests share one service
 * and one binding file, so those that need a connection begin by calling `connectAs`.
 */
import { createHmac, hash } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { expect, test } from 'vitest';
import { sorvelPipePath } from '../../../shared/sorvel.ts';
import { ask, choose, connectAs, consent, service } from './testing/connectedSorvel.ts';

const { folder, signInAs } = await import('../../bridge/testing/coreWithCloud.ts');
const { connectSorvel, disconnectSorvel, dropForeignSorvelBinding, restoreSorvelBinding } =
  await import('./connection.ts');
const { togglePausedConnector } = await import('../connectorPreferences.ts');
const { normalizeSorvelSite } = await import('./sites.ts');
const { isSorvelPlatform } = await import('./stores.ts');
const binding = join(folder, 'sorvel-binding.bin');
const { key } = service.double;

/** Sends what `frame` makes of the nonce; answers all that comes back after that. */
async function exchange(secret: string, frame: (nonce: string) => string): Promise<string> {
  const socket = connect(sorvelPipePath(hash('sha256', secret), process.platform));
  socket.once('data', (nonce) => socket.write(frame(String(nonce).trim())));
  const received = await text(socket).catch((error: unknown) => String(error));
  // Drops the first line, which is the nonce. If connecting failed there is no line break,
  // `indexOf` gives -1, and the whole error text is kept for the caller to match.
  return received.slice(received.indexOf('\n') + 1);
}

const proven = (secret: string, nonce: string) => {
  // The payload is sent as the very string that was signed; serialising it anew on the other side
  // could change the bytes and break the proof.
  const payload = JSON.stringify({ name: 'sorvel_account', args: {} });
  const proof = createHmac('sha256', secret).update(nonce + payload);
  return JSON.stringify({ payload, proof: proof.digest('hex') });
};

test('the pipe answers only what is proven, and says when it cannot read a request', async () => {
  const owner = await connectAs('demo');
  const secret = await connectSorvel(key, owner);
  // In turn: a valid request, a proof made for another nonce, text after the end of the line, and
  // an overlong request that never ends its line. Only the third is told that it could not be
  // read; the second and fourth get silence.
  const answers = await Promise.all([
    exchange(secret, (nonce) => `${proven(secret, nonce)}\n`),
    exchange(secret, () => `${proven(secret, 'another nonce')}\n`),
    exchange(secret, (nonce) => `${proven(secret, nonce)}\nmore`),
    exchange(secret, () => 'a'.repeat(1_052_673)),
  ]);
  const unread = '{"error":"Sorvel连接异常，请核对任务状态。"}';
  expect(answers).toEqual([expect.stringContaining('available_points'), '', unread, '']);

  // The same key connected again gets a new secret and so a new pipe, while the former pipe
  // closes. The error for the old path depends on the platform.
  const next = await connectSorvel(key, owner);
  expect(await exchange(secret, () => '')).toMatch(/ECONNREFUSED|ENOENT/);
  expect(await exchange(next, (nonce) => `${proven(next, nonce)}\n`)).toContain('points');
});

test('a paused connector answers nothing, not even what the user has just agreed to', async () => {
  const owner = await connectAs('demo');
  const toggle = (isOn: boolean) => togglePausedConnector(owner, 'sorvel', isOn, () => undefined);
  // Pauses the connector while the question is still open and then agrees. The pause is read again
  // after the answer, so this consent counts as a refusal.
  consent.mockImplementation(async () => {
    await toggle(false);
    return true;
  });
  const payload = { config_id: 11, prompt: '猫' };
  expect(await ask('sorvel_generate_image', { payload })).toBe('已取消，未提交。');
  expect(await ask('__mcp_catalog', {})).toBe('Sorvel已暂停，请在连接器菜单中打开开关。');
  // Pausing does not close the connection, so switching it on again is enough to be answered.
  await toggle(true);
  expect(await ask('__mcp_catalog', {})).toMatchObject({ brand: 'Sorvel' });
  expect([choose.mock.calls, service.double.account.submissions]).toEqual([[], []]);
});

test('a connection ends with its account, and a damaged one keeps nobody out', async () => {
  const owner = await connectAs('demo');
  // Signing in again as the same owner keeps both the file and the connection.
  await dropForeignSorvelBinding(owner);
  expect([existsSync(binding), await restoreSorvelBinding(owner)]).toEqual([true, true]);
  expect(readFileSync(binding, 'utf8')).not.toContain(key);

  const { storageId: other } = await signInAs('demo-editor');
  await dropForeignSorvelBinding(other);
  expect([existsSync(binding), await restoreSorvelBinding(other)]).toEqual([false, false]);

  // Restoring reports a file that cannot be decrypted, whereas a sign-in deletes it, after which
  // restoring simply finds nothing.
  writeFileSync(binding, 'from another computer');
  await expect(restoreSorvelBinding(other)).rejects.toThrow('无法解密');
  await dropForeignSorvelBinding(other);
  expect(await restoreSorvelBinding(other)).toBe(false);
});

test('whoever is overtaken while connecting leaves nothing behind', async () => {
  const owner = await connectAs('demo');
  // Not awaited on purpose: `disconnectSorvel` raises the generation while connecting is still
  // under way, which makes its account check fail. The expectation is attached at once so that the
  // rejection is never unhandled.
  const late = expect(connectSorvel(key, owner)).rejects.toThrow('账号已切换，请重新连接');
  await disconnectSorvel();
  await late;
  expect(existsSync(binding)).toBe(false);
});

test.each([
  ['win32', false, true],
  ['darwin', false, false],
  ['linux', false, false],
  ['linux', true, true],
])('on %s, with doubles %s, it works: %s', (platform, hasDoubles, works) => {
  expect(isSorvelPlatform(platform, hasDoubles)).toBe(works);
});

// An undefined second column means that the address must be refused. No address at all gives the
// default site, and case and a trailing slash are evened out.
test.each([
  ['Studio.Example.com/', 'https://studio.example.com'],
  [undefined, 'https://sorvel.invalid'],
  ['https://10.0.0.1', undefined],
  ['https://example.com:444', undefined],
  ['https://-a.example.com', undefined],
  ['https://printer.local', undefined],
  ['http://example.com', undefined],
])('the site %s is taken as %s', (typed, site) => {
  if (site) expect(normalizeSorvelSite(typed)).toBe(site);
  else expect(() => normalizeSorvelSite(typed)).toThrow('请填写已确认的 HTTPS 站点域名。');
});
