import type { Chromium } from '../chromium/chromium-process.ts';

/** The core's handler is asked before each document: Chromium does not tell when a page asks. */

export type PermissionHandler = (
  contents: unknown,
  permission: string,
  answer: (isGranted: boolean) => void,
  details: { requestingUrl: string; isMainFrame: boolean },
) => void;

/** Keyed by Electron's names: Chromium's permission, and what a frame would inherit. */
const permissions = {
  media: { descriptor: { name: 'microphone' }, features: ['microphone', 'camera'] },
  'clipboard-read': { descriptor: { name: 'clipboard-read' }, features: ['clipboard-read'] },
  'clipboard-sanitized-write': {
    descriptor: { name: 'clipboard-write' },
    features: ['clipboard-write'],
  },
};

interface AskingDocument {
  contents: unknown;
  url: string;
  isMainFrame: boolean;
}

const originOf = (url: string) => (url.startsWith('file:') ? 'file://' : new URL(url).origin);

/** Without a handler all is granted, as on Electron. Answers the headers that the document needs. */
export async function settlePermissions(
  { browser }: Chromium,
  handler: PermissionHandler | null,
  { contents, url, isMainFrame }: AskingDocument,
): Promise<{ name: string; value: string }[]> {
  const origin = originOf(url);
  const refusals = Object.entries(permissions).map(async ([name, { descriptor, features }]) => {
    const isGranted = await new Promise<boolean>((answer) =>
      handler ? handler(contents, name, answer, { requestingUrl: url, isMainFrame }) : answer(true),
    );
    const setting = isGranted ? 'granted' : 'denied';
    // Chromium keeps the setting for a page with all its frames: these are held back by a header.
    if (isMainFrame) {
      browser.tell('Browser.setPermission', { permission: descriptor, setting, origin });
    }
    return isGranted ? [] : features;
  });
  const refused = (await Promise.all(refusals)).flat();
  return refused.map((feature) => ({ name: 'Permissions-Policy', value: `${feature}=()` }));
}

/** Long enough for Chromium to show a notification. */
const LOAN_MS = 2_000;
const loans = new Map<string, NodeJS.Timeout>();

/** No header keeps a frame from notifying, so a page may do it only just when the core does. */
export async function lendNotifications({ browser }: Chromium, url: string): Promise<void> {
  const origin = originOf(url);
  const permission = { name: 'notifications' };
  const end = () =>
    browser.tell('Browser.setPermission', { permission, setting: 'denied', origin });
  clearTimeout(loans.get(origin));
  await browser.send('Browser.setPermission', { permission, setting: 'granted', origin });
  loans.set(origin, setTimeout(end, LOAN_MS).unref());
}
