import { bridge } from '../../../tests/window.ts';
import { expect, test, vi } from 'vitest';
import { startScriptedAgent } from '../../../tests/scriptedAgent.ts';
import { reconnectAcp } from '../../agent/connection/acpConnection.ts';
import { toastManagers } from '../../shell/toasts/toasts.ts';
import { keepStorage } from './appStorage.ts';

test('what could not be kept is told and tried again', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const add = vi.spyOn(toastManagers['top-right'], 'add');
  const close = vi.spyOn(toastManagers['top-right'], 'close');
  const outcomes = [new Error('disk full'), new Error('disk full'), {}];
  const agent = await startScriptedAgent({
    'apps/storage/change': () => {
      const outcome = outcomes.shift();
      if (outcome instanceof Error) throw outcome;
      return outcome;
    },
  });
  bridge.getAcpConnectionInfo = async () => agent.connectionInfo;
  reconnectAcp();
  await keepStorage('ui://apps/notes', [], 'Not kept yet');
  expect(outcomes).toEqual([]);
  expect(add).toHaveBeenCalledOnce();
  expect(close).toHaveBeenCalledWith(add.mock.results[0]?.value);
  await agent.stop();
});
