/*
 * Renders the card with fixed settings, replaces the bridge's writers with fakes, then clicks
 * switches and checks what they show. The first test also checks the order in which the writes
 * reached the bridge.
 */
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { bridge, renderScreen } from '../../../tests/screen.tsx';
import { AppearanceCard } from './AppearanceCard.tsx';

const stored = {
  taskNotifications: true,
  menuBarIcon: true,
  dockIcon: false,
  wakelock: false,
  pricing: true,
};
const switchOf = (name: string) => page.getByRole('switch', { name });

test('one of the two icons always stays', async () => {
  const calls: string[] = [];
  // `push` answers the new length, so `> 0` lets each fake note the call and also report the
  // change as taken.
  bridge.setMenuBarIcon = async (isOn) => calls.push(`menu bar ${isOn}`) > 0;
  bridge.setDockIcon = async (isOn) => calls.push(`dock ${isOn}`) > 0;
  await renderScreen(<AppearanceCard stored={stored} />);
  await switchOf('Menu bar icon').click();
  await expect.element(switchOf('Menu bar icon')).not.toBeChecked();
  await switchOf('Dock icon').click();
  await expect.element(switchOf('Dock icon')).not.toBeChecked();
  await expect.element(switchOf('Menu bar icon')).toBeChecked();
  // Each click that would leave no icon first turns the other one on: the dock comes on before the
  // menu bar icon goes, and the reverse.
  expect(calls).toEqual(['dock true', 'menu bar false', 'menu bar true', 'dock false']);
});

test('a switch shows only what the core has taken', async () => {
  // Sleep is refused with `false` and pricing with an error, so both switches must keep their
  // stored state, off and on.
  bridge.setWakelock = async () => false;
  bridge.setSetting = async (key) => {
    if (key === 'showPricing') throw new Error('The disk is full');
  };
  await renderScreen(<AppearanceCard stored={{ ...stored, dockIcon: undefined }} />);
  for (const name of ['Prevent Sleep', 'Cost Tracking', 'Task completion'])
    await switchOf(name).click();
  await expect.element(switchOf('Task completion')).not.toBeChecked();
  await expect.element(switchOf('Prevent Sleep')).not.toBeChecked();
  await expect.element(switchOf('Cost Tracking')).toBeChecked();
  await expect.element(switchOf('Dock icon')).not.toBeInTheDocument();
});
