import type { AppConfig, DesktopBridge } from '../../shared/bridge.ts';

declare global {
  interface Window {
    readonly desktopBridge: DesktopBridge;
    readonly appConfig: AppConfig;
  }
}

function published<T extends object>(read: () => T): T {
  return new Proxy(Object.create(null), { get: (_none, key) => Reflect.get(read(), key) });
}

/** The core's operations for this window, published before the page's own code runs. */
export const desktopBridge: DesktopBridge = published(() => window.desktopBridge);

/** What the core told this window when it was created. */
export const appConfig: AppConfig = published(() => window.appConfig);

/** What the core said, without what the bridge puts before it. Empty when there is nothing. */
export function coreErrorText(error: unknown): string {
  const message = error instanceof Error ? error.message : '';
  return message.split('Error: ').at(-1)?.trim() ?? '';
}
