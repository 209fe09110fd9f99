/** Playwright's server loads this file and calls it for each tab that opens. */
import { createRequire } from 'node:module';
import type { Locator, Page } from 'playwright-core';
import { siteName } from './siteName.ts';

const { selectors } = createRequire(process.argv[1] ?? '')(
  'playwright-core',
) as typeof import('playwright-core');

const LEFT = '网页转到了另一个网站，没有输入完。';

/**
 * Runs in the page, out of its reach: hands on what it gets while the tab shows the site `told`, named
 * as by `siteName`, which cannot come along.
 */
const site = () => ({
  queryAll(found: Element, told: string) {
    // A page within another one goes by the outermost.
    const [outermost] = [...location.ancestorOrigins].slice(-1);
    // A window that another one writes takes on its address, but the browser does not name that.
    const [loaded] = performance.getEntriesByType('navigation');
    const address = loaded?.name === 'about:blank' ? loaded.name : location.href;
    const [, host] = (outermost ?? new URL(address).origin).split('//');
    const shown = host || address.split('#')[0];
    // Quotation marks follow, and whatever stands behind them.
    const allowed = decodeURIComponent(/^[^"'`]*/.exec(told)?.[0] ?? '');
    // A page within a file of this computer does not learn which one it is.
    const isInFile = outermost === 'null' && allowed.startsWith('file:');
    return allowed === shown || isInFile ? [found] : [];
  },
});

const registered = selectors.register('allowed-site', site, { contentScript: true });

/** Each key goes to what has the focus, on whatever page that is by then. */
async function typeOnSite(
  this: Locator,
  ...[text, options]: Parameters<Locator['pressSequentially']>
): Promise<void> {
  const page = this.page();
  const start = siteName(page.url());
  const left = new AbortController();
  const look = () => {
    if (siteName(page.url()) !== start) left.abort();
  };
  // An Enter may follow, which waits for the page that the last key has opened.
  const here = this.locator(`allowed-site=${encodeURIComponent(start)}`);
  this.press = (key, more) => here.press(key, more);
  page.on('framenavigated', look);
  try {
    await this.type(text, { ...options, signal: left.signal });
  } catch (error) {
    throw left.signal.aborted ? new Error(LEFT) : error;
  } finally {
    page.off('framenavigated', look);
  }
}

export default async function keepToSite({ page }: { page: Page }): Promise<void> {
  await registered;
  const locator = Object.getPrototypeOf(page.locator('html')) as Locator;
  locator.pressSequentially = typeOnSite;
}
