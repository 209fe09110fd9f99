import { hash } from 'node:crypto';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { app } from 'electron';
import { ProcessError, runProcess } from '../../../lib/childProcesses.ts';
import type { OfficeCliId } from '../officeConnectors.ts';
import { readComplaint } from '../toolComplaint.ts';
import { installOfficeCli } from './installOfficeCli.ts';

const RUN_LIMIT_MS = 30_000;
/** Documents take longer: the tools themselves ask for up to a minute whether they are ready. */
const TRANSFER_LIMIT_MS = 120_000;
const SETUP_LIMIT_MS = 600_000;
const CANCELLED = '已取消连接。';
const MOST_OUTPUT = 450_000;
const BYTES_PER_CHARACTER = 4;

export interface OfficeCliOptions {
  /** Instead of the owner's profile folder. */
  cwd?: string;
  signal?: AbortSignal;
  /** A login or first configuration: the user needs minutes for its page. */
  setup?: boolean;
  /** Called with all that the tool writes, as it comes. */
  onOutput?: (text: string) => void;
  /** Called before the tool starts. */
  assertActive?: () => void;
}

/** Holds the tool's settings and login of one owner. */
export const officeProfileDir = (owner: string, connector: OfficeCliId): string =>
  join(app.getPath('userData'), 'office-profiles', hash('sha256', owner), connector);

const passedOn = [
  'SystemRoot',
  'WINDIR',
  'PATH',
  'USERPROFILE',
  'APPDATA',
  'LOCALAPPDATA',
  'TEMP',
  'TMP',
  'ComSpec',
];

/** All that a tool may see of the core's environment, and where it keeps this owner's login. */
export function officeCliEnvironment(owner: string, connector: OfficeCliId): NodeJS.ProcessEnv {
  const common = Object.fromEntries(
    passedOn.flatMap((name) => {
      const value = process.env[name];
      return value === undefined ? [] : [[name, value]];
    }),
  );
  const folder = officeProfileDir(owner, connector);
  const own: Record<OfficeCliId, NodeJS.ProcessEnv> = {
    feishu: { LARKSUITE_CLI_CONFIG_DIR: folder },
    // The login of KDocs is the computer's, whoever uses it.
    kdocs: {},
    wps365: {
      WPS365_CONFIG_DIR: folder,
      WPS365_KEYRING_BACKEND: 'keychain',
      WPS365_AUTH: 'delegated',
    },
  };
  return { ...common, ...own[connector] };
}

/** Whoever cancels does not wait for the download, which goes on for the next start. */
async function installUnlessCancelled(
  connector: OfficeCliId,
  signal: AbortSignal | undefined,
): Promise<string> {
  signal?.throwIfAborted();
  const { promise: cancelled, reject } = Promise.withResolvers<never>();
  const cancel = () => reject(new Error(CANCELLED));
  signal?.addEventListener('abort', cancel);
  try {
    return await Promise.race([installOfficeCli(connector), cancelled]);
  } finally {
    signal?.removeEventListener('abort', cancel);
  }
}

/** The tool has run, and was cut off or did not end well: it may have done its work all the same. */
export class UnfinishedRunError extends Error {
  override readonly name = 'UnfinishedRunError';
  /** The tool's own words, for the agent that has to do better. */
  readonly complaint: string;

  constructor(message: string, { reason, stderr, stdout }: ProcessError) {
    super(message);
    this.complaint =
      reason === 'timeout' ? '等候过久，已中止' : readComplaint(stderr.trim() || stdout);
  }
}

/** Runs a connector's command-line tool for an owner and answers its standard output. */
export async function runOfficeCli(
  owner: string,
  connector: OfficeCliId,
  args: readonly string[],
  options: OfficeCliOptions = {},
): Promise<string> {
  const { cwd = officeProfileDir(owner, connector), signal, setup = false } = options;
  const program = await installUnlessCancelled(connector, signal);
  await mkdir(cwd, { recursive: true, mode: 0o700 });
  signal?.throwIfAborted();
  options.assertActive?.();
  const tooLong = new AbortController();
  let length = 0;
  const onOutput = (text: string) => {
    length += text.length;
    if (length > MOST_OUTPUT) tooLong.abort();
    else options.onOutput?.(text);
  };
  try {
    const { stdout } = await runProcess(program, args, {
      cwd,
      env: officeCliEnvironment(owner, connector),
      timeoutMs: limitOf(args, setup),
      maxOutputBytes: MOST_OUTPUT * BYTES_PER_CHARACTER,
      signal: AbortSignal.any([tooLong.signal, ...(signal ? [signal] : [])]),
      onOutput,
    });
    return stdout;
  } catch (error) {
    const message = describeEnd(error, setup, signal?.aborted === true, tooLong.signal.aborted);
    // The cause stays here: it holds all that the tool wrote.
    throw error instanceof ProcessError
      ? new UnfinishedRunError(message, error)
      : new Error(message);
  }
}

const transfers = /export|import|download|upload|convert|media|screenshot/;

function limitOf([group = '', name = '']: readonly string[], isSetup: boolean): number {
  if (isSetup) return SETUP_LIMIT_MS;
  return transfers.test(`${group} ${name}`) ? TRANSFER_LIMIT_MS : RUN_LIMIT_MS;
}

function describeEnd(
  error: unknown,
  setup: boolean,
  isCancelled: boolean,
  isTooLong: boolean,
): string {
  if (isCancelled) return CANCELLED;
  if (isTooLong) return '结果过长，请缩小读取范围。';
  if (!(error instanceof ProcessError)) return '本机 CLI 无法启动。';
  return setup
    ? '官方授权未完成。请检查飞书或 WPS 授权页中的提示后重试。'
    : '本机 CLI 未完成请求。请核对账号授权和文档权限。';
}
