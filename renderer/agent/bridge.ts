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
