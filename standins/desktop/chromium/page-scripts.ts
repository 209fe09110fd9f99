/*
 * Builds the scripts for the windows as source text: a function's own text, wrapped in a call
 * whose arguments are source text too. Closures do not travel with `toString`, so helpers such as
 * `linkWorlds` are passed in as arguments.
 */
import { readFileSync } from 'node:fs';
import { createEmbeddedViews } from '../in-page/embedded-views.ts';
import { type PageBridgeOptions, pageBridge } from '../in-page/page-bridge.ts';
import { reportPageEvents } from '../in-page/page-events.ts';
import { preloadHost, type PreloadOptions } from '../in-page/preload-host.ts';
import { linkWorlds } from '../in-page/world-link.ts';
import { createInbox, createMessageFormat } from '../windows/message-format.ts';

/** The scripts of the layer are functions that travel to the windows as their source text. */
export function callText(func: Function, args: readonly string[]): string {
  return `(${func.toString()})(${args.join(', ')})`;
}

export function pageScript(options: PageBridgeOptions): string {
  return callText(pageBridge, [String(linkWorlds), JSON.stringify(options)]);
}

export function preloadScript(options: PreloadOptions, preloadPath: string | undefined): string {
  const preload = preloadPath
    ? [`function (require, process, module, exports) {\n${readFileSync(preloadPath, 'utf8')}\n}`]
    : [];
  const parts = [
    linkWorlds,
    createMessageFormat,
    createInbox,
    reportPageEvents,
    createEmbeddedViews,
  ].map(String);
  // Arguments are matched by position, so the order of `parts` is that of the parameters. The
  // preload comes last because it can be missing.
  return callText(preloadHost, [...parts, JSON.stringify(options), ...preload]);
}
