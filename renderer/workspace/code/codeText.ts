import { codeLanguageForPath } from '../../../shared/codeLanguages.ts';
import { redactPath, redactSecrets } from '../../../shared/secretPatterns.ts';
import { sha256Hex } from '../../lib/sha256.ts';

const MAX_CODE_BYTES = 2 * 1024 * 1024;

export interface CodeText {
  readonly text: string;
  /** The digest of the bytes on the disk. */
  readonly digest: string;
  readonly hasByteOrderMark: boolean;
  /** The editor would write all line ends alike. */
  readonly hasMixedLineEnds: boolean;
}

/** The component colours JSON only with a language service. */
export function languageForFileName(name: string): string {
  const language = codeLanguageForPath(name);
  return language === 'json' ? 'javascript' : language || 'plaintext';
}

function decode(bytes: Uint8Array): string | undefined {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return undefined;
  }
}

export async function loadCode(file: File): Promise<CodeText | { refusal: string }> {
  if (file.size > MAX_CODE_BYTES) return { refusal: '文件超过 2 MB，请在外部编辑器中打开。' };
  const bytes = new Uint8Array(await file.arrayBuffer());
  const text = decode(bytes);
  if (text === undefined) return { refusal: '仅可编辑 UTF-8 编码的代码文件。' };
  if (text.includes('\0')) return { refusal: '该文件含二进制内容，无法编辑。' };
  return {
    text,
    digest: await sha256Hex(bytes),
    hasByteOrderMark: bytes[0] === 0xef && bytes[1] === 0xbb && bytes[2] === 0xbf,
    hasMixedLineEnds: /\r(?!\n)/.test(text) || (text.includes('\r\n') && /(?<!\r)\n/.test(text)),
  };
}

/** Secrets are masked inside the fences: a mask that runs to the end would take the last one along. */
export function formatCodeQuote(path: string, first: number, last: number, text: string): string {
  const longestRun = Math.max(2, ...(text.match(/`+/g) ?? []).map((run) => run.length));
  const fence = '`'.repeat(longestRun + 1);
  const header = `${redactPath(path)} L${first}–${last}`;
  return [header, fence + codeLanguageForPath(path), redactSecrets(text), fence].join('\n');
}
