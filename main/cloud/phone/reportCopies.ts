/** Writes a report that was approved on the phone, as a new file of the session's project. */
import { lstat, open, realpath, type FileHandle } from 'node:fs/promises';
import { dirname, isAbsolute, join, normalize, parse, resolve } from 'node:path';
import type { BigIntStats } from 'node:fs';
import { rm } from '../../../agent-server/config/busyFiles.ts';
import { openPlainFile } from '../../../agent-server/config/plainFile.ts';
import type { JsonObject } from '../../../shared/jsonObject.ts';
import type { MobileShare } from './linkState.ts';
import { sha256, type ShareContext, ShareRequestError } from './shareChecks.ts';

const LONGEST_REPORT = 200_000;

/** What the user has allowed the phone to ask for: new reports in this very folder. */
export interface ReportGrant extends ShareContext {
  identity: string;
  projectId: string;
}

type ReportStatus = 'saved' | 'conflict' | 'failed';

export interface ReportReceipt {
  fileName: string;
  hash: string;
  digest: string;
  /** `saving`: the program ended while it wrote. */
  status: ReportStatus | 'saving';
  /** Known once the file was created. */
  identity?: string;
}

export interface PhoneTask {
  sessionId: string;
  shareId: string;
  projectId: string;
  action: string;
  fileName: string;
  content: string;
  contentHash: string;
  digest: string;
  approvalId: string;
  leaseVersion: number;
  /** Seconds since 1970, like `expiresAt`. */
  leaseUntil: number;
  expiresAt: number;
}

export interface ReportWork {
  share: MobileShare | undefined;
  /** The session as the window names it now. */
  context: ShareContext;
  /** Fails once the window or the account has gone. */
  active: () => void;
  /** Stores the share with its receipts. */
  persist: () => Promise<void>;
  remote: (action: string, data: JsonObject) => Promise<JsonObject>;
}

function identityOf({ dev, ino, birthtimeNs }: BigIntStats): string {
  if (ino === 0n) throw new ShareRequestError('此目录无法验证文件身份。');
  return `${dev}:${ino}:${birthtimeNs}`;
}

const look = (path: string) => lstat(path, { bigint: true });

/** Tells which folder this is; it must be a real one that no link leads to. */
export async function checkProjectDirectory(folder: string): Promise<string> {
  const refused = new ShareRequestError('请选择真实的本地项目目录。');
  const { root } = parse(folder);
  const isPlain =
    isAbsolute(folder) &&
    !/^[\\/]{2}/.test(folder) &&
    folder !== root &&
    resolve(folder) === folder;
  if (!isPlain) throw refused;
  for (let path = folder; path !== root; path = dirname(path)) {
    const status = await look(path).catch(() => {
      throw refused;
    });
    if (status.isSymbolicLink()) throw new ShareRequestError('不允许链接目录。');
    if (!status.isDirectory()) throw refused;
  }
  if (normalize(await realpath(folder)) !== folder) throw refused;
  return identityOf(await look(folder));
}

const DEVICE_NAME = /^(?:con|prn|aux|nul|(?:com|lpt)[0-9¹²³])(?:[ .]|$)/i;

function isReportName(name: unknown): name is string {
  return (
    typeof name === 'string' &&
    name.length <= 100 &&
    /^[\p{L}\p{N}_()（）-][\p{L}\p{N}_()（） .-]*\.md$/u.test(name) &&
    !name.includes('..') &&
    !DEVICE_NAME.test(name)
  );
}

const isReportText = ({ content, contentHash }: PhoneTask) =>
  typeof content === 'string' &&
  content !== '' &&
  content.length <= LONGEST_REPORT &&
  sha256(content) === contentHash;

function isGranted(task: PhoneTask, share: MobileShare, context: ShareContext): boolean {
  const { grant } = share;
  return (
    grant !== undefined &&
    context.sessionId === grant.sessionId &&
    context.sessionId === task.sessionId &&
    context.workingDir === grant.workingDir &&
    context.project === grant.project &&
    share.shareId === task.shareId &&
    grant.projectId === task.projectId
  );
}

/** Answers where the report goes. Everything is looked at anew, since each step takes its time. */
async function checkReportCopy(
  task: PhoneTask,
  { share, context, active }: ReportWork,
  leaseUntil: number,
): Promise<string> {
  active();
  const ends = [leaseUntil, task.expiresAt, share?.expiresAt];
  const isLasting = ends.every((end) => typeof end === 'number' && end > Date.now() / 1_000);
  if (
    !share?.grant ||
    !isGranted(task, share, context) ||
    (await checkProjectDirectory(share.grant.workingDir)) !== share.grant.identity ||
    !isLasting ||
    !Number.isSafeInteger(task.leaseVersion) ||
    task.leaseVersion < 1 ||
    task.action !== 'create-report-copy' ||
    !isReportName(task.fileName) ||
    !isReportText(task)
  ) {
    throw new ShareRequestError('授权已变化，报告未保存。');
  }
  return join(share.grant.workingDir, task.fileName);
}

/** Whether the file on the disk is the one that was written, as it was written. */
async function verifyReportCopy(
  path: string,
  { identity, hash }: ReportReceipt,
  size: number,
): Promise<boolean> {
  try {
    const { file, status } = await openPlainFile(path);
    try {
      if (status.size !== BigInt(size) || identityOf(status) !== identity) return false;
      return sha256(await file.readFile('utf8')) === hash;
    } finally {
      await file.close();
    }
  } catch {
    return false;
  }
}

/** A half-written report would hold its name against the next approval. */
async function removeOwnFile(path: string, { identity }: ReportReceipt): Promise<void> {
  try {
    if (identityOf(await look(path)) === identity) await rm(path);
  } catch {
    // Gone already.
  }
}

const hasCode = (error: unknown, code: string) =>
  error instanceof Error && 'code' in error && error.code === code;

async function createReport(
  task: PhoneTask,
  work: ReportWork,
  leaseUntil: number,
  receipt: ReportReceipt,
): Promise<ReportStatus> {
  const path = await checkReportCopy(task, work, leaseUntil);
  let file: FileHandle | undefined;
  try {
    file = await open(path, 'wx', 0o600);
    receipt.identity = identityOf(await file.stat({ bigint: true }));
    await work.persist();
    await checkReportCopy(task, work, leaseUntil);
    await file.writeFile(task.content, 'utf8');
    await file.sync();
    const isSaved = await verifyReportCopy(path, receipt, Buffer.byteLength(task.content));
    return isSaved ? 'saved' : 'conflict';
  } catch (error) {
    if (!file) return hasCode(error, 'EEXIST') ? 'conflict' : 'failed';
    await removeOwnFile(path, receipt);
    return 'failed';
  } finally {
    await file?.close();
  }
}

async function writeReportCopy(
  task: PhoneTask,
  work: ReportWork,
  leaseUntil: number,
): Promise<ReportStatus> {
  const path = await checkReportCopy(task, work, leaseUntil);
  const receipts = work.share?.receipts ?? {};
  const { fileName, digest, contentHash: hash, content } = task;
  const key = sha256(task.approvalId);
  const known = receipts[key];
  if (known) {
    const isSame = known.digest === digest && known.hash === hash && known.fileName === fileName;
    if (!isSame) return 'conflict';
    if (known.status === 'failed' || known.status === 'conflict') return known.status;
    const isThere = await verifyReportCopy(path, known, Buffer.byteLength(content));
    return isThere ? 'saved' : 'conflict';
  }
  const receipt: ReportReceipt = { fileName, hash, digest, status: 'saving' };
  receipts[key] = receipt;
  await work.persist();
  receipt.status = await createReport(task, work, leaseUntil, receipt).catch(() => 'failed');
  // A receipt that still says `saving` is settled by the file itself.
  await work.persist().catch(() => undefined);
  return receipt.status;
}

/** Carries out what the phone has approved, and tells the service how it ended. */
export async function runClaimedPhoneTask(
  task: PhoneTask,
  work: ReportWork,
): Promise<ReportStatus> {
  const { approvalId, digest, leaseVersion, contentHash } = task;
  const lease = { approvalId, digest, leaseVersion };
  let status: ReportStatus = 'failed';
  try {
    await checkReportCopy(task, work, task.leaseUntil);
    const { leaseUntil } = await work.remote('device-renew', lease);
    status = await writeReportCopy(task, work, Number(leaseUntil));
  } catch {
    // Whatever stands in the way, the phone learns that nothing was saved.
  }
  work.active();
  await work.remote('device-result', { ...lease, status, contentHash });
  return status;
}
