/** The archive of a company's conversations, which is read in batches. */
import { type Data, Refusal, type Service, textOf } from '../contract.ts';
import type { Account } from '../state.ts';
import { archivedLines } from './archivedLines.ts';

/**
 * A sync asked for by the user reads this many messages at most, while a page of the list shows
 * PAGE of them.
 */
const BATCH = 25;
const PAGE = 20;
const MINUTE_MS = 60_000;
/** How often the archive is read in the background. */
const AUTOMATIC_S = 300;

/** Neither the secret nor the private key is kept. */
const fresh = () => ({
  configured: false,
  automatic: false,
  corp: '',
  versions: [] as number[],
  lastSync: 0,
  /** Milliseconds since 1970, when the last conversation ended. */
  until: 0,
  /** How many messages have been read. */
  read: 0,
});
type Archive = ReturnType<typeof fresh>;

/**
 * A new fresh() goes along with each call, so no two owners can share one versions list.
 */
const archiveOf = ({ state }: Service, owner: Account): Archive =>
  state.section('archive', fresh(), owner);

/**
 * Moves the count of read messages on; the messages themselves stay in archivedLines. With 60
 * lines of which 50 are read, a batch of 25 saves 10 and reports no more. Even a read that saves 0
 * renews lastSync.
 */
function read({ state, now }: Service, archive: Archive, most: number) {
  const saved = Math.min(most, archivedLines.length - archive.read);
  archive.read += saved;
  archive.lastSync = Math.floor(now() / 1_000);
  state.save();
  return { saved, hasMore: archive.read < archivedLines.length };
}

/** Catches up with what the background would have read by now. */
function openArchive(service: Service, owner: Account): Archive {
  const archive = archiveOf(service, owner);
  // lastSync is in seconds and the clock in milliseconds. After a first connection lastSync is 0,
  // so the archive is due as soon as automatic reading is on.
  const isDue = service.now() / 1_000 - archive.lastSync >= AUTOMATIC_S;
  if (archive.configured && archive.automatic && isDue) read(service, archive, Infinity);
  return archive;
}

function configured(service: Service, owner: Account): Archive {
  const archive = openArchive(service, owner);
  if (!archive.configured) throw new Refusal(409, '请先配置会话存档连接。');
  return archive;
}

function statusOf({ configured: isConfigured, automatic, corp, versions, lastSync }: Archive) {
  const sync = lastSync ? { lastSync, syncStatus: '同步正常' } : { syncStatus: '尚未同步' };
  const details = { automatic, corp, versions, ...sync };
  // Spreading false adds nothing, so an archive that is not connected shows neither company nor
  // versions.
  return { available: true, configured: isConfigured, ...(isConfigured && details) };
}

function connect(service: Service, owner: Account, data: Data) {
  const [corp, version] = [textOf(data['corp']), Number(data['version'])];
  if (!/^ww[\da-z]{16}$/i.test(corp) || !Number.isSafeInteger(version) || version < 1) {
    throw new Refusal(400, '请检查企业 ID 和公钥版本。');
  }
  const isKey = /^-----BEGIN (RSA )?PRIVATE KEY-----\s/.test(textOf(data['privateKey']).trim());
  if (!textOf(data['secret']).trim() || !isKey) {
    throw new Refusal(400, '会话存档 Secret 或私钥无效。');
  }
  const archive = archiveOf(service, owner);
  // Compare before corp is overwritten below. The same company keeps its progress and gains a
  // version: [1, 2] with 2 stays [1, 2]. Another company starts again with the new version alone,
  // nothing read and the present as its end.
  const isSameCompany = archive.corp === corp;
  archive.versions = [...new Set([...(isSameCompany ? archive.versions : []), version])];
  if (!isSameCompany) Object.assign(archive, { read: 0, lastSync: 0, until: service.now() });
  Object.assign(archive, { corp, configured: true });
  service.state.save();
  return statusOf(archive);
}

function list({ read: count, until }: Archive, data: Data) {
  const query = textOf(data['query']).trim().toLowerCase();
  const offset = Number(data['offset'] ?? 0);
  // The ids and times come from the place in the archive before filtering, so a message keeps them
  // whatever the query is. The last line lies 47 minutes before until, the one before it 94.
  // Reversing puts the newest first.
  const matches = archivedLines
    .slice(0, count)
    .map(([sender, text, kind = 'text'], index) => ({
      id: `demo-message-${index + 1}`,
      sender,
      text,
      kind,
      ts: until - (archivedLines.length - index) * 47 * MINUTE_MS,
    }))
    .filter(({ sender, text }) => `${sender}\n${text}`.toLowerCase().includes(query))
    .toReversed();
  // With 45 matches the offsets run 0, 20, 40 and then null.
  const end = offset + PAGE;
  return { items: matches.slice(offset, end), nextOffset: end < matches.length ? end : null };
}

export const archiveActions = (service: Service) => ({
  archiveStatus: (owner: Account) => statusOf(openArchive(service, owner)),
  archiveConnect: (owner: Account, data: Data) => connect(service, owner, data),
  // Where automatic reading is on and due, opening the archive has already read the rest, and this
  // then saves 0.
  archiveSync: (owner: Account) => read(service, configured(service, owner), BATCH),
  archiveList: (owner: Account, data: Data) => list(configured(service, owner), data),
  archiveDisconnect: (owner: Account) => {
    // Only the flag falls. Company, versions and progress stay, so connecting the same company
    // again goes on where it stopped.
    archiveOf(service, owner).configured = false;
    service.state.save();
    return {};
  },
  archiveAutomation: (owner: Account, data: Data) => {
    configured(service, owner).automatic = data['enabled'] === true;
    service.state.save();
    return {};
  },
});
