import { lookupByExtension } from './byExtension.ts';

const MEDIA_EXTENSIONS = {
  'image/jpeg': 'jpg jpeg jfif',
  'image/png': 'png apng',
  'image/webp': 'webp',
  'image/gif': 'gif',
  'image/bmp': 'bmp',
  'image/avif': 'avif',
  'image/svg+xml': 'svg',
  'image/x-icon': 'ico',
  'video/mp4': 'mp4 m4v',
  'video/webm': 'webm',
  'video/ogg': 'ogv',
  'video/quicktime': 'mov',
  'video/x-matroska': 'mkv',
  'video/x-msvideo': 'avi',
  'audio/mpeg': 'mp3',
  'audio/mp4': 'm4a',
  'audio/aac': 'aac',
  'audio/wav': 'wav',
  'audio/flac': 'flac',
  'audio/ogg': 'ogg oga opus',
  /** These too are read as plain text, whatever types they have elsewhere. */
  'text/plain':
    'log yaml yml xml js jsx mjs cjs ts tsx py java go rs css scss less vue sh sql c cpp h hpp cs rb php toml ini jsonl srt vtt tex htm',
};

/** The type of a file that can be previewed as media or plain text, by its extension. */
export const mimeTypeForName = lookupByExtension(MEDIA_EXTENSIONS);

export function isMediaName(name: string): boolean {
  return /^(?:video|audio)\//.test(mimeTypeForName(name) ?? '');
}
