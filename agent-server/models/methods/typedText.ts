import { z } from 'zod';
import { withoutHiddenInText } from '../../../shared/hiddenCharacters.ts';

/** What is copied from a web page often brings a character that nobody sees. */
export const typedText = z.string().transform((text) => withoutHiddenInText(text).trim());

/** A request's header carries neither Chinese nor line breaks. */
export function checkHeader(name: string, text: string): void {
  if (/[^\x20-\x7E\xA1-\xFF]/.test(text)) {
    throw new Error(`${name} 含有不能发送的字符，例如中文或全角符号，请重新复制或输入。`);
  }
}
