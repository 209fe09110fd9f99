/** The messages of a chat as the phone may see them. */
import { redactSharedText, type SharePage, type ShareRow } from '../../../shared/phoneSharing.ts';
import { getTextAndImages, type Message, type MessageContent } from '../../agent/message.ts';
import { visibleMessageText } from '../../team/messageSections.ts';

export interface CandidateRow {
  id: string;
  role: 'user' | 'assistant';
  content: string;
  /** In seconds since 1970. */
  created: number;
}

/** The text of a message, and what its id is made of. */
interface Shareable {
  key: string;
  content: string;
}

/** A message never changes, so each is read once, however often its chat goes on. */
const known = new WeakMap<Message, Shareable | null>();

const isForUser = (part: MessageContent) =>
  part.type === 'text' && (part.annotations?.audience?.includes('user') ?? true);

function readMessage(message: Message): Shareable | null {
  const { id = '', role, created, metadata, content } = message;
  if (!metadata.userVisible) return null;
  const { textContent } = getTextAndImages({ ...message, content: content.filter(isForUser) });
  const shown = redactSharedText(visibleMessageText(textContent));
  if (!shown) return null;
  const isPlainId = /^[\w.:-]{1,100}$/.test(id) && redactSharedText(id) === id;
  return { key: `${role}:${isPlainId ? id : created}`, content: shown };
}

export function buildTranscriptRows(messages: readonly Message[]): CandidateRow[] {
  const counts = new Map<string, number>();
  return messages.flatMap((message) => {
    let row = known.get(message);
    if (row === undefined) known.set(message, (row = readMessage(message)));
    if (!row) return [];
    const count = counts.get(row.key) ?? 0;
    counts.set(row.key, count + 1);
    const { role, created } = message;
    return [{ id: `${row.key}:${count}`, role, content: row.content, created }];
  });
}

/** Puts what came back of a share behind the rows that are there already. */
export function mergeShareRows(
  held: readonly ShareRow[],
  { messages, nextSeq }: SharePage,
): readonly ShareRow[] {
  const byId = new Map(held.map((row) => [row.id, row]));
  let last = held.at(-1)?.seq ?? 0;
  const added: ShareRow[] = [];
  for (const row of messages) {
    const same = byId.get(row.id);
    if (same) {
      const isSame =
        same.seq === row.seq &&
        same.content === row.content &&
        same.role === row.role &&
        same.origin === row.origin;
      if (!isSame) throw new Error('消息已变化，请重新打开共享面板。');
      continue;
    }
    if (!Number.isSafeInteger(row.seq) || row.seq <= last || row.seq > nextSeq) {
      throw new Error('消息顺序已变化，请刷新。');
    }
    last = row.seq;
    byId.set(row.id, row);
    added.push(row);
  }
  return added.length > 0 ? [...held, ...added] : held;
}

/** The next page must lead on, or the reading would never end. */
export function checkPage({ nextSeq, hasMore }: SharePage, cursor: number): void {
  const leadsOn = nextSeq > cursor || (nextSeq === cursor && !hasMore);
  if (!Number.isSafeInteger(nextSeq) || !leadsOn) {
    throw new Error('同步进度异常，请刷新后重试。');
  }
}
