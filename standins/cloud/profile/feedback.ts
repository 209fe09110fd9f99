/*
 * Takes feedback with attachments that arrive in pieces. Chunks come first and are only counted,
 * in memory, under the account and a key chosen by the client; sending then checks that the
 * promised attachments are complete and stores the message with their types and sizes. The same
 * key sent again gives the same feedback id, so a client may repeat a send whose answer it lost.
 */
import { type Area, type Data, Refusal, type Service, textOf } from '../contract.ts';
import type { Account, CloudState } from '../state.ts';

const MOST_ATTACHMENTS = 4;
const MOST_BYTES = 50 * 1024 * 1024;
const MOST_CHARACTERS = 3_000;
const acceptedType = /^(image\/(png|jpeg|webp|gif)|video\/(mp4|quicktime|webm))$/;

interface Attachment {
  type: string;
  size: number;
}

interface Feedback {
  id: number;
  accountId: number;
  key: string;
  message: string;
  attachments: Attachment[];
}

/** The bytes themselves are thrown away; `received` counts those from the start without a gap. */
type Upload = Attachment & { received: number };

export const sentFeedback = (state: CloudState): Feedback[] =>
  state.section('feedback', { sent: [] as Feedback[] }).sent;

function keyOf(data: Data): string {
  const key = textOf(data['key']);
  if (!/^[\w-]{16,64}$/.test(key)) throw new Refusal(400, '反馈编号无效。');
  return key;
}

/**
 * Refuses fractions, NaN and numbers given as text. It also narrows the type, so callers can
 * calculate with the value afterwards.
 */
const isCount = (value: unknown, most: number): value is number =>
  typeof value === 'number' && Number.isInteger(value) && value >= 0 && value <= most;

export function feedbackActions({ state }: Service): Area {
  const uploadsByKey = new Map<string, Upload[]>();
  // The account id is part of the name, so equal keys of two accounts do not mix.
  const nameOf = (account: Account, data: Data) => `${account.id}:${keyOf(data)}`;

  function takeChunk(account: Account, data: Data) {
    const { index, size, offset } = data;
    const type = textOf(data['type']);
    if (!isCount(index, MOST_ATTACHMENTS - 1) || !acceptedType.test(type)) {
      throw new Refusal(400, '附件无效。');
    }
    if (!isCount(size, MOST_BYTES)) throw new Refusal(413, '附件过大。');
    const uploads = uploadsByKey.get(nameOf(account, data)) ?? [];
    uploadsByKey.set(nameOf(account, data), uploads);
    // The first chunk fixes the type and size of an attachment.
    const upload = (uploads[index] ??= { type, size, received: 0 });
    const length = Buffer.from(textOf(data['bytes']), 'base64').length;
    // A chunk may overlap what has arrived but not leave a gap: after 100 bytes, offset 60 passes
    // and 101 does not. If the chunk is longer than the whole file, the limit is negative and no
    // offset passes.
    if (upload.size !== size || !isCount(offset, Math.min(upload.received, size - length))) {
      throw new Refusal(409, '附件分片不连续。');
    }
    // Repeating an early chunk must not lower the count, hence the larger value.
    upload.received = Math.max(upload.received, offset + length);
    return { received: upload.received };
  }

  function completeAttachments(account: Account, data: Data): Attachment[] {
    const { count } = data;
    if (!isCount(count, MOST_ATTACHMENTS)) throw new Refusal(400, '附件无效。');
    const uploads = uploadsByKey.get(nameOf(account, data));
    // Zero attachments are fine and give an empty list; a missing one among the first `count` is
    // refused like an unfinished one.
    const attachments = Array.from({ length: count }, (_, index) => {
      const upload = uploads?.[index];
      if (!upload || upload.received < upload.size) throw new Refusal(409, '附件尚未传完。');
      return { type: upload.type, size: upload.size };
    });
    // Each attachment may be as large as the limit alone, so the sum is checked too.
    const bytes = attachments.reduce((sum, { size }) => sum + size, 0);
    if (bytes > MOST_BYTES) throw new Refusal(413, '附件过大。');
    return attachments;
  }

  function send(account: Account, data: Data) {
    const sent = sentFeedback(state);
    const key = keyOf(data);
    let feedback = sent.find((known) => known.accountId === account.id && known.key === key);
    // For a known key the message and attachments of the repeat are not looked at.
    if (!feedback) {
      const message = textOf(data['message']);
      if (!message || message.length > MOST_CHARACTERS) throw new Refusal(400, '反馈内容无效。');
      const attachments = completeAttachments(account, data);
      feedback = { id: 1_001 + sent.length, accountId: account.id, key, message, attachments };
      sent.push(feedback);
      state.save();
    }
    // Reached only after success, so a refused send keeps its uploads and can be tried again.
    uploadsByKey.delete(nameOf(account, data));
    return { id: feedback.id };
  }

  return {
    'feedback-chunk': ({ account }, data) => takeChunk(account, data),
    'feedback-send': ({ account }, data) => send(account, data),
  };
}
