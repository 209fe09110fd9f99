import { beforeEach, expect, test } from 'vitest';
import {
  connectAs,
  consent,
  service,
} from '../../../main/connectors/sorvel/testing/connectedSorvel.ts';
import { openBundled, textOf } from '../../../tests/ownExtension.ts';

const { connectSorvel, disconnectSorvel } =
  await import('../../../main/connectors/sorvel/connection.ts');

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
  const stopped = await call('sorvel_generate_image', { payload: { config_id: 11, prompt: '狗' } });
  expect([stopped.failed, textOf(stopped)]).toEqual([true, expect.stringContaining('结果未知')]);
  // The question goes away with whoever has asked.
  const [, gaveUp] = consent.mock.calls[0] as unknown as [unknown, AbortSignal];
  await expect.poll(() => gaveUp.aborted).toBe(true);
});
