import { beforeEach, expect, test, vi } from 'vitest';
import {
  choose,
  connectAs,
  consent,
  service,
} from '../../../main/connectors/sorvel/testing/connectedSorvel.ts';
import { openBundled, textOf } from '../../../tests/ownExtension.ts';

const { connectSorvel, disconnectSorvel } =
  await import('../../../main/connectors/sorvel/connection.ts');

const picture = { config_id: 11, prompt: '狗' };
const ENDPOINT = '/api/v1/external-agent/mcp';

let owner: string;
beforeEach(async () => {
  owner = await connectAs('demo');
});

test('an open chat follows the connection, and says why it has no tools', async () => {
  const secrets: Record<string, string> = {};
  const { source, call, workingDir } = await openBundled('orvane-sorvel', { secrets });
  const turn = async () => [await source.instructions!(workingDir), source.tools().length > 0];
  expect(await turn()).toEqual([expect.stringContaining('尚未连接Sorvel'), false]);

  secrets['ORVANE_SORVEL_BRIDGE'] = await connectSorvel(service.double.key, owner);
  expect(await turn()).toEqual(['', true]);
  const marks = source.tools().map(({ name, readOnly }) => [name, readOnly]);
  expect(Object.fromEntries(marks)).toMatchObject({
    'orvane-sorvel__sorvel_account': true,
    'orvane-sorvel__sorvel_generate_image': false,
  });
  expect(textOf(await call('sorvel_account'))).toContain('"credential":"[已隐藏]"');

  await disconnectSorvel();
  expect(await turn()).toEqual([expect.stringContaining('尚未连接Sorvel'), false]);
});

test('an order whose connection ends meanwhile may have been carried out', async () => {
  const secret = await connectSorvel(service.double.key, owner);
  const secrets = { ORVANE_SORVEL_BRIDGE: secret };
  const { source, call, endTurn, workingDir } = await openBundled('orvane-sorvel', { secrets });
  await source.instructions!(workingDir);
  consent.mockImplementationOnce(() => {
    endTurn();
    return false;
  });
  const stopped = await call('sorvel_generate_image', { payload: picture });
  expect([stopped.failed, textOf(stopped)]).toEqual([true, expect.stringContaining('结果未知')]);
  // The question goes away with whoever has asked.
  const [, gaveUp] = consent.mock.calls[0] as unknown as [unknown, AbortSignal];
  await expect.poll(() => gaveUp.aborted).toBe(true);
});

test('a video is not paid for by whoever stops while its price is checked once more', async () => {
  const secrets = { ORVANE_SORVEL_BRIDGE: await connectSorvel(service.double.key, owner) };
  const { source, call, endTurn, workingDir } = await openBundled('orvane-sorvel', { secrets });
  await source.instructions!(workingDir);
  choose.mockImplementation(({ options }) => options[0]!.id);
  consent.mockImplementationOnce((...[, gaveUp]: unknown[]) => {
    const stop = async () => {
      endTurn();
      await expect.poll(() => (gaveUp as AbortSignal).aborted).toBe(true);
    };
    service.disturbNext(ENDPOINT, { meanwhile: stop });
    return true;
  });
  const payload = { aspect_ratio: '16:9', resolution: '720p', duration: 5, queue_mode: 'realtime' };
  await call('sorvel_generate_video', { payload: { ...payload, video_mode: 'text2video' } });
  // There is one order at a time: the next one is heard once this one has ended.
  consent.mockReturnValue(false);
  const next = async () => textOf(await call('sorvel_generate_image', { payload: picture }));
  await expect.poll(next).toContain('已取消');
  expect(service.double.account.submissions).toEqual([]);
});

test('a site that does not answer holds up the first message alone', async () => {
  const secrets = { ORVANE_SORVEL_BRIDGE: await connectSorvel(service.double.key, owner) };
  const { source, workingDir } = await openBundled('orvane-sorvel', { secrets });
  await source.instructions!(workingDir);
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 600_000 });
  const { promise: answers, resolve } = Promise.withResolvers<void>();
  service.disturbNext(ENDPOINT, { meanwhile: () => answers });
  const begun = performance.now();
  expect(await source.instructions!(workingDir)).toBe('');
  // The first message would have waited for ten seconds.
  expect(performance.now() - begun).toBeLessThan(9_000);
  expect(source.tools().length).toBeGreaterThan(0);
  resolve();
  vi.useRealTimers();
});
