import { fromBase64 } from '../../../shared/office/base64.ts';

const LONGEST_SOURCE = 40_000_000;
const MOST_PIXELS = 24_000_000;
const UNREADABLE = '无法读取图片';

/** An image of the chat as a file; any that is no plain data URL is drawn anew. */
export async function chatImageToFile(
  image: HTMLImageElement | undefined,
  source: string,
): Promise<File> {
  const [, type, data] =
    /^data:(image\/(?:png|webp|jpeg|gif|bmp|avif));base64,([^]*)$/i.exec(source) ?? [];
  if (type !== undefined && data !== undefined) {
    if (source.length > LONGEST_SOURCE) throw new Error('图片过大');
    const kind = type.toLowerCase();
    return new File([fromBase64(data)], `聊天图片.${kind.slice(6)}`, { type: kind });
  }
  const { naturalWidth: width = 0, naturalHeight: height = 0 } = image ?? {};
  if (!image || width === 0 || width * height > MOST_PIXELS) throw new Error(UNREADABLE);
  const canvas = new OffscreenCanvas(width, height);
  canvas.getContext('2d')?.drawImage(image, 0, 0);
  try {
    const drawn = await canvas.convertToBlob({ type: 'image/png' });
    return new File([drawn], '聊天图片.png', { type: 'image/png' });
  } catch (error) {
    // A picture from elsewhere may not be read back.
    throw new Error(UNREADABLE, { cause: error });
  }
}
