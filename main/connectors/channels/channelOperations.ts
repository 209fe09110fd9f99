import { creatorPortals } from '../../../shared/publishingChannels.ts';
import { openExternalUrl } from '../../app/linkPolicy.ts';
import { weChatOrigin, weComInstallOrigin } from '../../cloud/serviceOrigin.ts';
import { isObject, type JsonObject } from '../../../shared/jsonObject.ts';
import type { ChannelAuthRelay, ChannelCall, ChannelWork } from './channelCall.ts';
import {
  connectionOf,
  followOpenScan,
  forgetOpenScan,
  isScanGivenUp,
  noteOpenScan,
  type ScanPage,
} from './openScans.ts';
import { dropUnreadableRecords } from './publishing/publicationRecords.ts';
import { publishingOperations } from './publishing/publishingOperations.ts';
import { openWeChatAccount, weChatAccountOperations } from './weChatAccount.ts';
import { weChatAppOperations } from './weChatAppOperations.ts';
import { weComOperations } from './weComOperations.ts';

type ScanPlatform = 'wechat' | 'wecom';
/** Answers the window of the page, unless the system's browser shows it. */
export type ScanPageOpener = (
  address: string,
  platform: ScanPlatform,
) => Promise<ScanPage | undefined>;

/** The only pages at which people authorise by scan. */
const scanAuthorizationPages = {
  wechat: `${weChatOrigin}/cgi-bin/componentloginpage`,
  wecom: `${weComInstallOrigin}/3rdapp/install`,
};

const words = (text: string) => text.trim().split(/\s+/);

/** What the cloud does for accounts that were authorised by scan, and for a company's archive. */
const scanOperations = words('scanBegin scanStatus scanDisconnect scanVerify scanCancel');
const archiveOperations = words(
  'archiveStatus archiveConnect archiveSync archiveList archiveDisconnect archiveAutomation',
);

/** Like the cloud's, these wait for no other operation and hold none up. */
const slotlessOperations = words(
  'status openPortal wecomStatus wecomResource agentDrafts removeAgentDraft',
);

const channelReadOperations = words(`
  wechatArticles wechatDrafts wechatReadDraft wechatReadArticle wechatAppRead wechatMetrics
  wechatMassHistory wechatReceipts wechatMassStatus wechatPublication agentWeChatSubmissionStatus`);

function lookUp<Value>(table: Readonly<Record<string, Value>>, name: unknown): Value | undefined {
  return typeof name === 'string' && Object.hasOwn(table, name) ? table[name] : undefined;
}

async function openPortal({ data }: ChannelCall) {
  const portal = lookUp(creatorPortals, data['channel']);
  if (!portal) throw new Error('渠道无效。');
  await openExternalUrl(portal);
  return { opened: true };
}

function runArchiveOperation({ operation, data, relay }: ChannelCall) {
  if (!relay) throw new Error('企业微信存档服务暂不可用。');
  return relay(operation, { ...data, platform: 'wecom' });
}

function runWeComResource(call: ChannelCall) {
  const { data, relay } = call;
  if (data['authorization'] !== 'scan') return weComOperations.wecomResource(call);
  if (!relay) throw new Error('企业微信扫码授权暂不可用。');
  return relay('scanWeComResource', { ...data, platform: 'wecom' });
}

function isScanPage(address: unknown, platform: ScanPlatform): address is string {
  const url = typeof address === 'string' ? URL.parse(address) : null;
  if (!url || url.username || url.password) return false;
  return url.origin + url.pathname === scanAuthorizationPages[platform];
}

async function runScanOperation(
  { owner, operation, data: { platform, account }, assertActive, relay }: ChannelCall,
  openScanPage: ScanPageOpener,
) {
  if (!relay || (platform !== 'wechat' && platform !== 'wecom')) throw new Error('扫码渠道无效。');
  const scan = `${owner}:${platform}`;
  // What was confirmed before the page was closed, the cloud knows when it is asked now.
  const isGivenUp = isScanGivenUp(scan);
  const asked = relay(operation, { platform, account });
  if (operation !== 'scanBegin') {
    const answer = await asked;
    // Asked about one account, the cloud tells nothing of the others.
    if (operation !== 'scanStatus' || account) return answer;
    followOpenScan(scan, answer);
    return isGivenUp && isObject(answer) ? { ...answer, isGivenUp } : answer;
  }
  const known = relay('scanStatus', { platform }).catch(() => undefined);
  const answer = await asked;
  const { url, expires }: JsonObject = isObject(answer) ? answer : {};
  if (!isScanPage(url, platform)) throw new Error('扫码授权页面地址无效。');
  assertActive();
  if (platform === 'wechat') await dropUnreadableRecords(owner, account);
  forgetOpenScan(scan);
  const page = await openScanPage(url, platform);
  if (page) noteOpenScan(scan, connectionOf(await known), expires, page);
  return { expires };
}

const operations: Readonly<Record<string, ChannelWork>> = {
  ...publishingOperations,
  ...weChatAccountOperations,
  ...weChatAppOperations,
  ...weComOperations,
  openPortal,
  wecomResource: runWeComResource,
};

const MOST_READS = 6;
/** The reads that run now, by owner; a write stands for as many as there may be. */
const channelOperationSlots = new Map<string, number>();

/** Reads run side by side and writes alone. What finds no slot is refused, since nothing queues. */
async function withSlot(owner: string, operation: string, work: () => unknown): Promise<unknown> {
  const size = channelReadOperations.includes(operation) ? 1 : MOST_READS;
  const used = channelOperationSlots.get(owner) ?? 0;
  if (used + size > MOST_READS) throw new Error('当前账号已有一个渠道操作进行中。');
  channelOperationSlots.set(owner, used + size);
  try {
    return await work();
  } finally {
    const left = (channelOperationSlots.get(owner) ?? 0) - size;
    if (left > 0) channelOperationSlots.set(owner, left);
    else channelOperationSlots.delete(owner);
  }
}

/**
 * Runs an operation of the publishing area for the page or the agent. `openScanPage` shows the
 * official page for authorising by scan; `gaveUp` aborts once nobody waits for the answer.
 */
export async function runChannelOperation(
  owner: string,
  operation: string,
  data: JsonObject,
  assertActive: () => void = () => undefined,
  channelAuthRelay?: ChannelAuthRelay,
  openScanPage: ScanPageOpener = (address) => openExternalUrl(address).then(() => undefined),
  gaveUp?: AbortSignal,
): Promise<unknown> {
  if (!owner.trim()) throw new Error('请先登录工作台账号。');
  const call: ChannelCall = {
    owner,
    operation,
    data,
    assertActive,
    openAccount: () => openWeChatAccount(call),
    ...(channelAuthRelay && { relay: channelAuthRelay }),
    ...(gaveUp && { gaveUp }),
  };
  if (scanOperations.includes(operation)) return runScanOperation(call, openScanPage);
  if (archiveOperations.includes(operation)) return runArchiveOperation(call);
  const work = lookUp(operations, operation);
  if (work && slotlessOperations.includes(operation)) return work(call);
  return withSlot(owner, operation, () => {
    if (!work) throw new Error('未知的渠道操作。');
    return work(call);
  });
}
