/*
 * Runs the search for browsers and their installation against a made-up machine, without a
 * registry, a network or a real installer. A fresh folder stands for the machine in each test, and
 * the stubbed environment variables lead the code into it. Shell scripts named like the Windows
 * programs answer in their place, so a test shapes the machine by the files it puts there before
 * it calls `locateBrowser` or `ensureBrowser`.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ensureBrowser } from './ensureBrowser.ts';
import { locateBrowser } from './locateBrowser.ts';

/** Plays a Windows machine: its programs are shell scripts. */
let machine: string;
const at = (...names: string[]) => join(machine, ...names);

function put(path: string, script = ''): string {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  return path;
}
const installs = (path: string) => `mkdir -p '${dirname(path)}'; touch '${path}'`;

beforeEach(() => {
  machine = mkdtempSync(join(tmpdir(), 'browsers-'));
  mkdirSync(at('temp'));
  vi.stubEnv('TMPDIR', at('temp'));
  // The machine's own folder comes first, so its `reg.exe` and `powershell.exe` are found before
  // others. The real path stays behind it because the scripts need `mkdir`, `touch` and `chmod`.
  vi.stubEnv('PATH', at('system') + delimiter + process.env['PATH']);
  vi.stubEnv('ProgramFiles', at('programs'));
  vi.stubEnv('LOCALAPPDATA', at('local'));
  vi.stubEnv('ORVANE_QQ_BROWSER_CONFIG_URL', 'https://vendor.example/config.json');
});
afterEach(() => {
  vi.unstubAllEnvs();
  vi.unstubAllGlobals();
  rmSync(machine, { recursive: true });
});

test('the registry counts before the usual places, unless its file is gone', async () => {
  const usual = put(at('programs', 'Microsoft', 'Edge', 'Application', 'msedge.exe'));
  expect(await locateBrowser('edge', 'win32')).toBe(usual);
  const registered = put(at('some where', 'msedge.exe'));
  // `$2` is the key that is asked for. Keys under HKCU name a file that does not exist, so the
  // search has to go on to HKLM instead of stopping at the first answer.
  const path = `case "$2" in HKCU*) p=/gone.exe;; *) p='${registered}';; esac`;
  put(at('system', 'reg.exe'), `${path}; printf '\\r\\n  (Default)  REG_SZ  "%s"\\r\\n' "$p"`);
  expect(await locateBrowser('edge', 'win32')).toBe(registered);
});

test.each([
  ['qq', 'darwin', '当前 Mac 版不支持 QQ 浏览器控制器'],
  ['chrome', 'linux', '当前仅支持 Windows 浏览器自动安装'],
  ['chrome', 'win32', '浏览器安装组件缺失，请更新 Orvane'],
] as const)('%s cannot be installed on a bare %s', async (browser, platform, reason) => {
  await expect(ensureBrowser(browser, at('bin'), platform)).rejects.toThrow(reason);
});

test('a missing Chrome is installed by the tool, whose failure is told', async () => {
  const chrome = at('local', 'Google', 'Chrome', 'Application', 'chrome.exe');
  const runtime = at('bin', 'orvane-node', 'node.exe');
  put(at('bin', 'orvane-tools', 'node_modules', 'playwright-core', 'cli.js'));
  put(runtime, 'exit 3');
  await expect(ensureBrowser('chrome', at('bin'), 'win32')).rejects.toThrow('状态码 3');
  // `$1` is the path of `cli.js`, so `$2 $3` are the command and the channel. Other arguments end
  // with status 1 and would fail the test.
  put(runtime, `[ "$2 $3" = 'install chrome' ] || exit 1; ${installs(chrome)}`);
  expect(await ensureBrowser('chrome', at('bin'), 'win32')).toBe(chrome);
});

const SETUP = 'https://dldir1.qq.com/setup.exe';
const VENDOR = 'Tencent Technology(Shenzhen) Company Limited';

// The two addresses with `?to=` make the stubbed `fetch` redirect. `/other.exe` stays on the host
// and is followed; the other target leaves it and is refused before it is requested. The last row
// shows that the signer's name must match from its first character.
test.each([
  { address: SETUP, signer: VENDOR, outcome: 'QQBrowser.exe' },
  { address: `${SETUP}?to=/other.exe`, signer: VENDOR, outcome: 'QQBrowser.exe' },
  { address: `${SETUP}?to=https://evil.example/a.exe`, signer: VENDOR, outcome: '地址无效' },
  { address: 'http://dldir1.qq.com/setup.exe', signer: VENDOR, outcome: '地址无效' },
  { address: 'https://dldir1.qq.com.evil.example/a.exe', signer: VENDOR, outcome: '地址无效' },
  { address: 'https://dldir1.qq.com/setup.msi', signer: VENDOR, outcome: '地址无效' },
  { address: SETUP, signer: `Not ${VENDOR}`, outcome: '签名无效' },
])('the installer at $address by $signer: $outcome', async ({ address, signer, outcome }) => {
  const browser = at('local', 'QQBrowser', 'QQBrowser.exe');
  // What is downloaded may not be started here before it is marked as a program.
  put(at('system', 'powershell.exe'), `chmod +x "$ORVANE_SIGNED_FILE"; echo '${signer}'`);
  vi.stubGlobal('fetch', async (url: URL) => {
    if (url.host === 'vendor.example') return Response.json({ package_url_64: address });
    const location = url.searchParams.get('to');
    if (location) return new Response(null, { status: 302, headers: { location } });
    return new Response(`#!/bin/sh\n${installs(browser)}\n`);
  });
  // A rejection becomes its text here, so one check serves both the path and the error message.
  expect(await ensureBrowser('qq', at('bin'), 'win32').catch(String)).toContain(outcome);
  expect(existsSync(browser)).toBe(outcome === 'QQBrowser.exe');
  // The download folder has to be gone after failures too.
  expect(readdirSync(at('temp'))).toEqual([]);
});
