/** The doubles of the makers' tools and of the browser in which the user agrees to their logins. */
import { chmodSync, existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, type Page } from '@playwright/test';
import type { WorkbenchResult } from '../../shared/account.ts';
import type { DesktopBridge } from '../../shared/bridge.ts';
import { type Application, newestCaptcha } from './application.ts';

declare const desktopBridge: DesktopBridge;

interface Answer {
  result?: Record<string, { state: string; message?: string; canConfirmAuthorization?: boolean }>;
  error?: string;
}

/** Asks as the dialogs for connecting do. */
export const askPublishing = (
  page: Page,
  operation: string,
  data: object = {},
  username = 'demo',
): Promise<WorkbenchResult> =>
  page.evaluate(
    ([name, payload, user]) =>
      desktopBridge.orvaneWorkbenchRequest('publishing', name, payload, user),
    [operation, data, username] as const,
  );

export const askOffice = (
  page: Page,
  operation: string,
  data?: { provider?: string; token?: string },
  username?: string,
) => askPublishing(page, operation, data, username) as Promise<Answer>;

/** Stands for the user's browser: it notes in `folder` what it was to open. Answers the `PATH`. */
export function installBrowser(folder: string): string {
  const opener = join(folder, 'xdg-open');
  writeFileSync(opener, `#!/bin/sh\necho "$1" >> '${join(folder, 'opened')}'\n`);
  chmodSync(opener, 0o755);
  return `${folder}:${process.env['PATH']}`;
}

export function openedLinks(folder: string): string[] {
  const file = join(folder, 'opened');
  return existsSync(file) ? readFileSync(file, 'utf8').split('\n').filter(Boolean) : [];
}

/** The user's click on the page that the newest of `count` links leads to. */
export async function agree(folder: string, count: number): Promise<void> {
  await expect.poll(() => openedLinks(folder).length).toBe(count);
  const reply = await fetch(openedLinks(folder).at(-1)!, { method: 'POST' });
  expect(await reply.text()).toContain('已同意');
}

/** Another user of the demonstration takes over, without a word of the page. */
export async function signInAs({ page, cloud }: Application, username: string): Promise<void> {
  const { id } = await page.evaluate(() => desktopBridge.orvaneCaptcha());
  await page.evaluate(
    async ([user, captcha]) => {
      await desktopBridge.orvaneSignIn(user, 'orvane-demo', captcha);
      await desktopBridge.orvaneGetProfile();
    },
    [username, { id, answer: await newestCaptcha(cloud) }] as const,
  );
}
