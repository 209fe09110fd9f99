import { spawnSync } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import react from '@vitejs/plugin-react';
import tailwindcss from '@tailwindcss/vite';
import { playwright } from '@vitest/browser-playwright';
import { defineConfig } from 'vitest/config';

/** Where none is installed or named, the system's own relative of it serves. */
function findChromium() {
  const path =
    process.env['CHROMIUM'] ??
    spawnSync('which', ['chromium'], { encoding: 'utf8' }).stdout?.trim();
  if (path) return { executablePath: path };
  return { channel: process.platform === 'win32' ? 'msedge' : 'chrome' };
}

/** Many tests start real programs; a limit only has to end one that hangs, also on a busy machine. */
const limits = {
  testTimeout: 180_000,
  hookTimeout: 180_000,
  expect: { poll: { timeout: 45_000 } },
};
/** Before its first page, the server of a new checkout reads all that the pages import. */
const CONNECT_LIMIT_MS = 300_000;

export default defineConfig({
  test: {
    // Read here alone, for the browsers of all projects.
    browser: { connectTimeout: CONNECT_LIMIT_MS },
    projects: [
      {
        resolve: {
          alias: {
            electron: fileURLToPath(new URL('standins/desktop/electron.ts', import.meta.url)),
          },
        },
        test: {
          ...limits,
          name: 'node',
          environment: 'node',
          // Tests leave the keychain of whoever runs them alone.
          env: { NIMBREL_DISABLE_KEYRING: '1' },
          include: ['{agent-server,main,shared,renderer,standins}/**/*.test.ts'],
        },
      },
      {
        plugins: [react(), tailwindcss()],
        // Found before the first test: one found later would reload the page under the tests.
        optimizeDeps: {
          entries: ['renderer/**/*.{ts,tsx}', 'tests/*.tsx'],
          include: ['react/jsx-dev-runtime', 'vitest-browser-react'],
        },
        test: {
          ...limits,
          name: 'page',
          // Each project takes all processors, so they run one after the other.
          sequence: { groupOrder: 1 },
          include: ['renderer/**/*.test.tsx'],
          setupFiles: ['tests/page.setup.ts'],
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({
              launchOptions: findChromium(),
              contextOptions: { locale: 'en-US' },
            }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
    ],
  },
});
