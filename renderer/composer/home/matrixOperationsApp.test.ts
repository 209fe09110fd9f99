/*
 * Checks which configured extensions channelsExtensionConfigs lets through, and that what passes
 * comes back switched on.
 */
import '../../../tests/window.ts';
import { expect, test } from 'vitest';
import { bundledExtensionCommand } from '../../shell/config/builtinExtensions.ts';
import { channelsExtensionConfigs } from './matrixOperationsApp.ts';

const name = 'orvane-channels';
/**
 * Meets each condition of the filter, so that every case below breaks just one of them. It begins
 * switched off, since otherwise the first test could not tell that the function switches it on.
 */
const channels = {
  type: 'stdio' as const,
  name,
  description: '',
  bundled: true,
  cmd: bundledExtensionCommand(name)!,
  args: [],
  enabled: false,
};

test('the extension of the channels comes along though it is switched off', () => {
  expect(channelsExtensionConfigs([{ ...channels, name: 'other' }, channels])).toEqual([
    { ...channels, enabled: true },
  ]);
});

test.each([
  ['with another program', { cmd: '/tmp/orvane-channels' }],
  ['with arguments', { args: ['--eval', 'x'] }],
  ['that the user added', { bundled: false }],
])('one %s does not', (_case, change) => {
  expect(channelsExtensionConfigs([{ ...channels, ...change }])).toEqual([]);
});
