import { isOfficeDocument, isVideoFile } from '../../shell/files/attachmentFiles.ts';
import { extractDocumentText } from '../reading/documentText.ts';
import { ImageScalingError, scaleImage, type ScalingStep } from '../reading/imageScaling.ts';
import { validateVideoFile } from '../video/videoFiles.ts';

/** A file in the composers that keep their attachments themselves. */
export interface AttachmentItem {
  readonly file: File;
  /** A picture, made small. */
  readonly url?: string;
  /** The text of a document or text file. */
  readonly text?: string;
  readonly videoStatus?: string;
}

const MOST_ITEMS = 10;
const MOST_PICTURES = 3;
const LARGEST_TEXT_FILE = 100_000;
const LARGEST_PICTURE = 16 * 1024 * 1024;
/** The data URL of such a picture is a third longer. */
const LARGEST_SMALL_PICTURE = 409_599;

/** One after the other is tried until the picture is small enough. */
const pictureSteps: readonly ScalingStep[] = [
  [1536, 0.9],
  [1536, 0.74],
  [1280, 0.7],
  [960, 0.68],
  [768, 0.58],
];

const isPicture = ({ type, name }: File) =>
  /^image\/(?:png|jpeg|webp)$/.test(type) || /\.(?:png|jpe?g|webp)$/i.test(name);

export async function compressReferenceImage(file: File): Promise<string> {
  if (file.size > LARGEST_PICTURE) throw new Error('图片请控制在 16 MB 以内。');
  try {
    return await scaleImage(file, pictureSteps, LARGEST_SMALL_PICTURE);
  } catch (error) {
    const isTooLarge = error instanceof ImageScalingError && error.problem === 'too large';
    throw new Error(
      isTooLarge ? '图片过大，请裁剪后重试。' : '图片无法读取，请粘贴 PNG、JPEG 或 WebP 图片。',
      { cause: error },
    );
  }
}

async function readShortText(file: File): Promise<string> {
  if (file.size > LARGEST_TEXT_FILE) throw new Error('文本文件过大，请截取所需片段。');
  const bytes = await file.arrayBuffer();
  try {
    const text = new TextDecoder('utf-8', { fatal: true }).decode(bytes).trim();
    if (text && !text.includes('\0')) return text;
  } catch {
    // The next encoding is tried.
  }
  throw new Error('请使用非空 UTF-8 文本文件。');
}

async function toItem(file: File, list: readonly AttachmentItem[]): Promise<AttachmentItem> {
  if (isVideoFile(file)) {
    validateVideoFile(file);
    return { file, videoStatus: '由本机 Agent 按需读取画面和语音' };
  }
  if (isPicture(file)) {
    if (list.filter(({ url }) => url).length >= MOST_PICTURES) {
      throw new Error('单条消息最多附带 3 张参考图。');
    }
    return { file, url: await compressReferenceImage(file) };
  }
  if (/\.(?:txt|csv|md|json)$/i.test(file.name)) return { file, text: await readShortText(file) };
  if (isOfficeDocument(file.name)) return { file, text: await extractDocumentText(file) };
  throw new Error(`暂不支持 ${file.name}，请使用图片、PDF、DOCX、PPTX、XLSX 或文本文件。`);
}

/** Adds files to the list. Fails at the first problem, with a text for the user. */
export async function addIntakeAttachments(
  current: readonly AttachmentItem[],
  files: readonly File[],
): Promise<AttachmentItem[]> {
  if (current.length + files.length > MOST_ITEMS) throw new Error('最多添加 10 个附件。');
  const list = [...current];
  for (const file of files) list.push(await toItem(file, list));
  return list;
}

export function joinAttachmentTexts(text: string, items: readonly AttachmentItem[]): string {
  const texts = items.flatMap((item) => (item.text === undefined ? [] : [item.text]));
  return texts.length === 0 ? text : [text.trim(), ...texts].filter(Boolean).join('\n\n');
}
