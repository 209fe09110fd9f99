import type { ReactNode } from 'react';
import { IntlProvider } from 'react-intl';
import { render } from 'vitest-browser-react';
import type { BridgeEvent, BridgeEvents, DesktopBridge } from '../shared/bridge.ts';

const core = new EventTarget();

/**
 * The core as a page test plays it: put the operations a test needs into it before the screen is
 * drawn.
 */
export const bridge: { -readonly [Name in keyof DesktopBridge]?: DesktopBridge[Name] } = {
  platform: 'linux',
  getVersion: () => '1.0.0',
  noteChangedText: () => {},
  on: (channel, listener) => {
    const receive = (event: Event) => {
      if (event instanceof CustomEvent) listener({}, ...event.detail);
    };
    core.addEventListener(channel, receive);
    return () => core.removeEventListener(channel, receive);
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
  core.dispatchEvent(new CustomEvent(channel, { detail: payload }));
}

function EnglishTexts({ children }: { children: ReactNode }) {
  return (
    <IntlProvider locale="en" defaultLocale="en">
      {children}
    </IntlProvider>
  );
}

/** Draws a view with English texts. */
export function renderScreen(view: ReactNode) {
  return render(view, { wrapper: EnglishTexts });
}
