import { access, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { shell } from 'electron';
import type { OwnerContext } from '../../../cloud/owner.ts';
import { mappedAddress } from '../../../cloud/serviceOrigin.ts';
import { isObject } from '../../../../shared/jsonObject.ts';
import type { OfficeCliId } from '../officeConnectors.ts';
import { watchForLink } from './authorizationLinks.ts';
import { officeProfileDir, runOfficeCli, UnfinishedRunError } from './runOfficeCli.ts';

export interface LoginProgress {
  signal: AbortSignal;
  message: string;
  /** The maker's page on which the user agrees, once the tool has named it. */
  url: string | undefined;
}

interface LoginCommands {
  configure?: readonly string[];
  login: readonly string[];
  check: readonly string[];
  /** Looks at what a check wrote that ended well. */
  confirm?: (output: string) => void;
  /** A login stands, and yet ends as a failure, when the user grants less than was asked for. */
  mayStandThoughFailed?: boolean;
}

function readStatus(output: string): unknown {
  try {
    return JSON.parse(output);
  } catch {
    return undefined;
  }
}

/** The application's own identity is there without any user. */
function confirmFeishu(output: string): void {
  const status = readStatus(output);
  const identities = isObject(status) ? status['identities'] : undefined;
  const user = isObject(identities) ? identities['user'] : undefined;
  const isAvailable = isObject(user) ? user['available'] : undefined;
  const isMissing =
    typeof isAvailable === 'boolean'
      ? !isAvailable
      : /no_token|not.logged.in|未登录|unauthenticated/i.test(output);
  if (isMissing) throw new Error('飞书授权尚未生效，请核对企业权限后重试。');
}

function confirmKdocs(output: string): void {
  const status = readStatus(output);
  if (!isObject(status) || status['authenticated'] !== true) {
    throw new Error('金山文档尚未授权。企业账号请使用 WPS 365 连接。');
  }
}

export const wps365Check = ['user', 'me', '--token-type', 'delegated'];

const commands: Record<OfficeCliId, LoginCommands> = {
  feishu: {
    configure: ['config', 'init', '--new', '--brand', 'feishu'],
    login: ['auth', 'login', '--recommend'],
    check: ['auth', 'status', '--json', '--verify'],
    confirm: confirmFeishu,
    mayStandThoughFailed: true,
  },
  kdocs: { login: ['auth', 'login'], check: ['auth', 'status'], confirm: confirmKdocs },
  wps365: {
    configure: ['config', 'init'],
    login: ['auth', 'login', '--device'],
    check: wps365Check,
  },
};

/** The user's browser does not know of doubles, so it gets their own address. */
export async function openInBrowser(url: string): Promise<void> {
  const address = mappedAddress(new URL(url)).href;
  await shell.openExternal(address).catch(() => {
    throw new Error(`未能打开浏览器，请自行打开此地址：${address}`);
  });
}

/** Leads the user through the maker's pages until the tool is signed in for this owner. */
export async function loginOfficeCli(
  connector: OfficeCliId,
  { owner, assertActive }: OwnerContext,
  progress: LoginProgress,
): Promise<void> {
  const { signal } = progress;
  const { configure, login, check, confirm, mayStandThoughFailed } = commands[connector];

  const runStep = async (message: string, args: readonly string[]) => {
    progress.message = message;
    progress.url = undefined;
    const onOutput = watchForLink(connector, (url) => {
      progress.url = url;
      if (connector === 'feishu') openInBrowser(url).catch(() => undefined);
    });
    await runOfficeCli(owner, connector, args, { signal, setup: true, onOutput, assertActive });
  };

  const configured = join(officeProfileDir(owner, connector), '.orvane-configured');
  if (configure && !(await exists(configured))) {
    await runStep('请在官方页面完成应用配置。', configure);
    assertActive();
    await writeFile(configured, '1');
  }
  const checkLogin = async () =>
    confirm?.(await runOfficeCli(owner, connector, check, { signal, assertActive }));
  try {
    await runStep('请在官方页面确认账号授权。', login);
  } catch (error) {
    if (!mayStandThoughFailed || !(error instanceof UnfinishedRunError)) throw error;
    return checkLogin().catch(() => {
      throw error;
    });
  }
  await checkLogin();
}

const exists = (path: string): Promise<boolean> =>
  access(path).then(
    () => true,
    () => false,
  );
