import { operations } from '../../shared/bridge.ts';
import { ensureBrowser } from '../agent-host/browsers/ensureBrowser.ts';
import { isBrowserId, locateBrowser } from '../agent-host/browsers/locateBrowser.ts';
import { toolsFolder } from '../agent-host/toolsFolder.ts';
import type { SomeOperations } from './serve.ts';

export const browserHandlers = {
  orvaneBrowserStatus: async (_caller, browser) => {
    if (!isBrowserId(browser)) throw new Error(operations.orvaneBrowserStatus.refusal);
    return (await locateBrowser(browser)) ?? null;
  },
  orvaneEnsureBrowser: (_caller, browser) => {
    if (!isBrowserId(browser)) throw new Error(operations.orvaneEnsureBrowser.refusal);
    return ensureBrowser(browser, toolsFolder());
  },
} satisfies SomeOperations;
