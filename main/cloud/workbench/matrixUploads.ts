/** A window may upload only what the service has planned for it: each part once, to its address. */
import type { WebContents } from 'electron';
import type { MatrixUploadPart } from '../../../shared/account.ts';
import { isObject } from '../../../shared/jsonObject.ts';
import { accountRevision, onAccountSwitch } from '../accountSwitch.ts';
import { uploadOrigins } from '../serviceOrigin.ts';
import type { SessionCall } from './calls.ts';

/**
 * Limits the number of parts in a plan and the part number as well. With the size limit below, a
 * plan comes to 50 times 10 MiB, or 500 MiB, at most.
 */
const MOST_PARTS = 50;
const LARGEST_PART_BYTES = 10 * 1024 * 1024;
/**
 * Counts the parts of all plans together: ten full plans of 50 fill the map, and a further part
 * then pushes out the oldest.
 */
const MOST_PLANNED = 500;
const PLAN_LIFE_MS = 600_000;
const UPLOAD_TIMEOUT_MS = 120_000;

/** Bucket, kind of endpoint, region. Other hosts below these domains are anybody's servers. */
const s3Host =
  /^(?:[a-z0-9.-]+\.)?s3(?:-accelerate|-fips|-accesspoint|-external-1)?(?:\.dualstack)?(?:[.-][a-z]{2}(?:-[a-z]+)+-\d+)?\.amazonaws\.com(?:\.cn)?$/;

interface PlannedPart extends MatrixUploadPart {
  ownerKey: string;
  expiresAt: number;
}

/** Keyed by upload address, the oldest first. */
const matrixUploadPlans = new Map<string, PlannedPart>();
onAccountSwitch(() => matrixUploadPlans.clear());

/**
 * Joins the page and the account revision, as in `7:3`, so neither another page nor the same page
 * after a switch can use the part.
 */
const ownerKeyOf = (page: WebContents) => `${page.id}:${accountRevision()}`;

/**
 * The query is required because a presigned S3 address carries its signature there. Outside the
 * upload origins only https on the default port will do; a written 443 passes, since `URL` drops
 * it, and 8443 does not.
 */
function isUploadAddress(address: string): boolean {
  const url = URL.parse(address);
  if (!url || url.username || url.password || url.hash || !url.search) return false;
  if (uploadOrigins.includes(url.origin)) return true;
  return url.protocol === 'https:' && !url.port && s3Host.test(url.hostname);
}

const isBetween = (value: unknown, least: number, most: number): value is number =>
  typeof value === 'number' && Number.isInteger(value) && value >= least && value <= most;

/**
 * Rebuilds the part from the checked fields instead of keeping the object of the service, so no
 * unexpected field or header gets into the upload.
 */
function readPart(value: unknown): MatrixUploadPart | undefined {
  if (!isObject(value) || !isObject(value['headers'])) return undefined;
  const { uploadUrl, method, partNumber, contentLength: length } = value;
  const { 'Content-Length': declared, 'Content-Type': type, ...others } = value['headers'];
  // The length may come as a number or as text: '1024' becomes 1024, and the declared header must
  // then read 1024 too.
  const contentLength = typeof length === 'string' ? Number(length) : length;
  if (typeof uploadUrl !== 'string' || !isUploadAddress(uploadUrl)) return undefined;
  if (method !== 'PUT' || !isBetween(partNumber, 1, MOST_PARTS)) return undefined;
  if (!isBetween(contentLength, 1, LARGEST_PART_BYTES)) return undefined;
  // Names count exactly as written: a lower-case `content-length` would land in `others` and have
  // the part refused.
  if (String(declared) !== String(contentLength) || Object.keys(others).length) return undefined;
  const headers = {
    'Content-Length': String(contentLength),
    ...(typeof type === 'string' && { 'Content-Type': type }),
  };
  return { uploadUrl, method, partNumber, contentLength, headers };
}

function registerMatrixUploadPlan(ownerKey: string, plan: unknown): void {
  const { parts, expiresAt: until } = isObject(plan) ? plan : {};
  if (!Array.isArray(parts) || parts.length > MOST_PARTS) throw new Error('上传计划无效');
  const expiresAt = Math.min(Date.parse(String(until)), Date.now() + PLAN_LIFE_MS);
  for (const part of parts.map(readPart)) {
    if (!part) throw new Error('上传分片校验失败');
    // Negated on purpose of the `NaN` case: a missing or unreadable date makes `expiresAt` `NaN`,
    // for which `<=` would be false too and let the part through.
    if (!(expiresAt > Date.now())) throw new Error('上传计划已过期');
    const [oldest = ''] = matrixUploadPlans.keys();
    if (matrixUploadPlans.size >= MOST_PLANNED) matrixUploadPlans.delete(oldest);
    matrixUploadPlans.set(part.uploadUrl, { ...part, ownerKey, expiresAt });
  }
}

/** Passes a matrix operation on, and notes the parts when its answer plans an upload. */
export async function requestMatrix(call: SessionCall): Promise<unknown> {
  const { caller, payload, remote, assertActive } = call;
  const answer = await remote('cloud', 'matrix', payload);
  if (payload['op'] === 'provider' && payload['operation'] === 'upload_start') {
    // The owner key is made from the revision of this moment. Without the check, a plan that the
    // former account asked for could be noted under the present one.
    assertActive();
    registerMatrixUploadPlan(ownerKeyOf(caller.page), answer);
  }
  return answer;
}

/**
 * Takes only the address, the part number and the bytes from the window; the headers and the
 * lifetime come from the stored plan.
 */
export async function uploadMatrixPart(
  page: WebContents,
  part: unknown,
  bytes: unknown,
): Promise<{ error?: string }> {
  const { uploadUrl, partNumber } = isObject(part) ? part : {};
  const planned = matrixUploadPlans.get(String(uploadUrl));
  // An unknown address leaves `planned` undefined, which already fails the first comparison, so
  // the later ones can read its fields.
  if (
    planned?.ownerKey !== ownerKeyOf(page) ||
    planned.expiresAt <= Date.now() ||
    planned.partNumber !== partNumber ||
    !(bytes instanceof Uint8Array) ||
    bytes.byteLength !== planned.contentLength
  ) {
    return { error: '上传分片无效或已过期，请重新上传。' };
  }
  // Removed before the request, so a second call for this part finds nothing. A failed upload
  // therefore needs a new plan as well.
  matrixUploadPlans.delete(planned.uploadUrl);
  // A redirect counts as a failure, since it would take the bytes to an address that
  // `isUploadAddress` has not seen.
  const reply = await fetch(planned.uploadUrl, {
    method: 'PUT',
    headers: planned.headers,
    body: new Uint8Array(bytes),
    redirect: 'error',
    signal: AbortSignal.timeout(UPLOAD_TIMEOUT_MS),
  }).catch(() => undefined);
  // Nothing reads the body, and cancelling it releases the connection.
  await reply?.body?.cancel().catch(() => undefined);
  return reply?.ok ? {} : { error: '分片上传未成功，请检查网络并重新选择文件。' };
}
