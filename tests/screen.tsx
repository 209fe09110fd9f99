import type { ReactNode } from 'react';
import { IntlProvider } from 'react-intl';
import { render } from 'vitest-browser-react';
import type { BridgeEvent, BridgeEvents, DesktopBridge } from '../shared/bridge.ts';

const listeners = new Map<string, Set<(event: unknown, ...payload: unknown[]) => void>>();

/**
 * The core as a page test plays it: put the operations a test needs into it before the screen is
 * drawn.
 */
export const bridge: { -readonly [Name in keyof DesktopBridge]?: DesktopBridge[Name] } = {
  platform: 'linux',
  getVersion: () => '1.0.0',
  on: (channel, listener: (event: unknown, ...payload: never[]) => void) => {
    const known = listeners.get(channel) ?? new Set();
    listeners.set(channel, known.add(listener));
    return () => void known.delete(listener);
  },
};
Object.assign(window, {
  desktopBridge: bridge,
  appConfig: { get: () => undefined, getAll: () => ({}) },
});

/** Tells the window something, as the core would. */
export function notify<Channel extends BridgeEvent>(
  channel: Channel,
  ...payload: BridgeEvents[Channel]
): void {
  listeners.get(channel)?.forEach((listener) => listener({}, ...payload));
}

/** Draws a view with English texts. */
export function renderScreen(view: ReactNode) {
  return render(
    <IntlProvider locale="en" defaultLocale="en">
      {view}
    </IntlProvider>,
  );
}
