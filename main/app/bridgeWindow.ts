import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { BrowserWindow, type BrowserWindowConstructorOptions } from 'electron';
import type { RendererConfig } from '../../shared/rendererConfig.ts';
import { errorMessage } from '../lib/errorTexts.ts';
import { mainLog } from '../lib/log.ts';
import { effectiveLocale } from '../settings/settings.ts';
import { findResource } from '../lib/resources.ts';
import { isSamePage } from './chatWindowRegistry.ts';
import { openExternalUrl } from './linkPolicy.ts';

/** Where the windows keep their cookies, storage and caches. */
export const windowPartition = 'persist:nimbrel';

const iconNames: Partial<Record<NodeJS.Platform, string>> = {
  darwin: 'icon.icns',
  win32: 'icon.ico',
};

/** Absent in a build without pictures; the window then has the platform's own icon. */
function appIconPath(): string | undefined {
  const path = findResource('images', iconNames[process.platform] ?? 'icon.png');
  return existsSync(path) ? path : undefined;
}

/**
 * Creates a window whose page gets the bridge. The page is isolated from the core, and it stays the
 * application's own page: links and new windows leave through the link policy.
 */
export function createBridgeWindow(
  config: RendererConfig,
  options: BrowserWindowConstructorOptions,
): BrowserWindow {
  const icon = appIconPath();
  const window = new BrowserWindow({
    show: false,
    ...(icon !== undefined && { icon }),
    ...options,
    webPreferences: {
      ...options.webPreferences,
      partition: windowPartition,
      preload: join(import.meta.dirname, 'preload.cjs'),
      additionalArguments: [JSON.stringify(config)],
      contextIsolation: true,
      nodeIntegration: false,
      sandbox: true,
      webSecurity: true,
    },
  });
  const openOutside = (url: string) => {
    openExternalUrl(url, window, effectiveLocale()).catch((error: unknown) => {
      mainLog.error('Failed to open external URL:', errorMessage(error));
    });
  };
  window.webContents.setWindowOpenHandler(({ url }) => {
    openOutside(url);
    return { action: 'deny' };
  });
  window.webContents.on('will-navigate', (event) => {
    if (isSamePage(event.url)) return;
    event.preventDefault();
    openOutside(event.url);
  });
  return window;
}
