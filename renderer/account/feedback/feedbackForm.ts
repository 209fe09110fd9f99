/*
 * Keeps what somebody writes as feedback, and sends it. A form is a store with methods around it:
 * edits change the store, and `submit` uploads the attachments chunk by chunk and then sends the
 * text under the same key. Forms that are not sent yet are kept in a map by owner, which follows
 * the account state, and each change notes whether the present owner has unsaved edits.
 */
import { ownerIdOf } from '../../../shared/account.ts';
import { readAsDataUrl } from '../../lib/dataUrl.ts';
import { createStore } from '../../lib/store.ts';
import { noteUnsavedEdits } from '../../shell/navigation/unsavedEdits.ts';
import { accountState } from '../panel/accountState.ts';
import { failureText, requestProfile } from '../requests.ts';

export const MOST_CHARACTERS = 3_000;
/**
 * The messages here and the hint in the dialog spell out 4 and 50 MB, so they have to change
 * together with these limits.
 */
export const MOST_ATTACHMENTS = 4;
const MIB = 1_048_576;
const MOST_BYTES = 50 * MIB;
const CHUNK_BYTES = MIB / 2;
/** The progress once every chunk is sent. */
export const UPLOADED = 99;

export const attachmentTypes = [
  'image/png',
  'image/jpeg',
  'image/webp',
  'image/gif',
  'video/mp4',
  'video/quicktime',
  'video/webm',
];

interface FeedbackState {
  text: string;
  attachments: readonly File[];
  /** In percent; null while nothing is being sent. */
  progress: number | null;
  error: string;
  /** The number that the service gave it. */
  submittedAs: string;
}

/**
 * Kilobytes are rounded up, so a file of one byte shows as 1 KB; 1,572,864 bytes show as 1.5 MB.
 */
export const formatAttachmentSize = ({ size }: File): string =>
  size < MIB ? `${Math.ceil(size / 1_024)} KB` : `${(size / MIB).toFixed(1)} MB`;

const bytesOf = (files: readonly File[]) => files.reduce((sum, { size }) => sum + size, 0);

/**
 * Judges the whole list, old and new files together, and gives the first objection: number, then
 * type or emptiness, then total size.
 */
function objectionTo(files: readonly File[]): string | undefined {
  if (files.length > MOST_ATTACHMENTS) return '一次最多上传 4 个附件。';
  if (files.some(({ type, size }) => !attachmentTypes.includes(type) || size === 0)) {
    return '请选择有效的 PNG、JPG、WebP、GIF 图片或 MP4、MOV、WebM 视频。';
  }
  return bytesOf(files) > MOST_BYTES ? '附件合计不能超过 50 MB。' : undefined;
}

async function readFileAsBase64(blob: Blob): Promise<string> {
  try {
    const url = await readAsDataUrl(blob);
    // The content follows the first comma: `data:video/mp4;base64,AAAA` gives `AAAA`.
    return url.slice(url.indexOf(',') + 1);
  } catch (cause) {
    throw new Error('无法读取附件，请重新选择。', { cause });
  }
}

export type FeedbackForm = ReturnType<typeof createFeedbackForm>;

export function createFeedbackForm() {
  const state = createStore<FeedbackState>({
    text: '',
    attachments: [],
    progress: null,
    error: '',
    submittedAs: '',
  });
  const change = (part: Partial<FeedbackState>) => state.set({ ...state.get(), ...part });
  /** Names this very text with these attachments, so that sending it again makes no second one. */
  let uploadKey: string | undefined;
  // Set exactly while a submission runs, so it also serves as the lock against edits and a second
  // submission.
  let sending: AbortController | undefined;

  function edit(part: Partial<FeedbackState>): void {
    if (sending) return;
    // Changed content is a new message, so the next submission makes a new key.
    uploadKey = undefined;
    change({ ...part, error: '' });
  }

  function addFiles(files: readonly File[]): void {
    if (sending || files.length === 0) return;
    const attachments = [...state.get().attachments, ...files];
    const error = objectionTo(attachments);
    // A refused addition changes only the error; the attachments and the key stay.
    if (error) change({ error });
    else edit({ attachments });
  }

  async function upload(account: string, key: string, signal: AbortSignal): Promise<void> {
    const { attachments } = state.get();
    let sentBytes = 0;
    for (const [index, file] of attachments.entries()) {
      for (let offset = 0; offset < file.size; offset += CHUNK_BYTES) {
        // A file of 1,200,000 bytes goes in three chunks, from 0, 524,288 and 1,048,576, the last
        // one with 151,424 bytes. After the second, the progress is 86.
        const chunk = file.slice(offset, offset + CHUNK_BYTES);
        const bytes = await readFileAsBase64(chunk);
        // The signal stops no request that is under way; it is looked at between the steps.
        signal.throwIfAborted();
        const data = { key, index, type: file.type, size: file.size, offset, bytes };
        await requestProfile(account, 'feedback-chunk', data, '上传中断，请重试。');
        sentBytes += chunk.size;
        change({ progress: Math.floor((UPLOADED * sentBytes) / bytesOf(attachments)) });
      }
    }
    // Notices a stop during the last chunk, before the text is sent.
    signal.throwIfAborted();
  }

  async function submit(account: string): Promise<void> {
    const message = state.get().text.trim();
    if (sending || !message || !account) return;
    sending = new AbortController();
    // A failed attempt leaves its key behind, and the retry takes it up.
    const key = (uploadKey ??= crypto.randomUUID());
    const count = state.get().attachments.length;
    change({ progress: count === 0 ? UPLOADED : 0, error: '' });
    try {
      await upload(account, key, sending.signal);
      const noResult = '未收到提交结果，请重试。';
      const data = { key, message, count };
      const sent = await requestProfile<{ id?: number }>(account, 'feedback-send', data, noResult);
      if (!sent.id) throw new Error(noResult);
      change({ submittedAs: String(sent.id) });
    } catch (error) {
      change({ error: failureText(error, '无法提交，请稍后重试。') });
    } finally {
      sending = undefined;
      change({ progress: null });
    }
  }

  return {
    state,
    addFiles,
    submit,
    stop: () => sending?.abort(),
    setText: (text: string) => edit({ text }),
    remove: (index: number) => edit({ attachments: state.get().attachments.toSpliced(index, 1) }),
  };
}

/** What each account has written and not sent: whoever closes it to look something up goes on. */
const unsent = new Map<string, FeedbackForm>();

/** The owner stays while the sign-in has expired, and is "" before anybody is known. */
function owner(): string {
  const { profile } = accountState.get();
  return profile ? ownerIdOf(profile) : '';
}

function isWritten({ state }: FeedbackForm): boolean {
  const { submittedAs, text, attachments } = state.get();
  // Blanks alone do not count as written, and neither does anything already submitted.
  return !submittedAs && (text.trim() !== '' || attachments.length > 0);
}

function noteUnsent(): void {
  const form = unsent.get(owner());
  noteUnsavedEdits('feedback', form !== undefined && isWritten(form));
}

accountState.subscribe(() => {
  const early = unsent.get('');
  // Whoever has to sign in before it can be sent goes on with it.
  if (early && owner()) {
    unsent.delete('');
    // A form begun before the sign-in replaces the account's own one if something is written in
    // it; an empty one only fills a gap.
    if (isWritten(early) || !unsent.has(owner())) unsent.set(owner(), early);
  }
  noteUnsent();
});

/** The form of whoever is signed in. */
export function openFeedback(): FeedbackForm {
  const known = unsent.get(owner());
  // A submitted form is not opened again; a fresh one takes its place.
  if (known && !known.state.get().submittedAs) return known;
  const form = createFeedbackForm();
  form.state.subscribe(noteUnsent);
  unsent.set(owner(), form);
  return form;
}
