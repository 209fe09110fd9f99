import { ownWords } from '../../shared/ownWords.ts';
import { type Message, textOf } from '../sessions/messages.ts';
import { readUserText, withoutVideos } from '../sessions/visibleText.ts';

/** What can follow an address: a blank, a bracket, the end of a sentence, or Chinese without a blank. */
const AFTER_ADDRESS = /^\/?(?:[.,;:!?]*(?:\s|$)|[)\]}>"'`*|]|[^\0-\u007F])/;
/** An address that ends here ends within a Chinese word. */
const CUT_WORD = /[^\0-\u007F]\p{L}/u;

/** Browsers show "北京" where the address has "%E5%8C%97%E4%BA%AC". */
function readable(address: string): string {
  try {
    const text = decodeURI(address);
    // Of several spellings only one counts, or the choice among them could say something.
    return URL.parse(text)?.href === address ? text : address;
  } catch {
    return address;
  }
}

function formsOf(address: string): string[] {
  const whole = URL.parse(address)?.href ?? address;
  const forms = [address, whole, readable(whole)];
  return forms.map((form) => form.replace(/^https?:\/\//i, '').replace(/\/$/, ''));
}

/** Whether the text holds this address, and not only a part of one. */
function holds(text: string, address: string): boolean {
  for (let at = text.indexOf(address); at >= 0; at = text.indexOf(address, at + 1)) {
    const isStart = !/[\w.-]/.test(text[at - 1] ?? '');
    const end = at + address.length;
    const isEnd =
      AFTER_ADDRESS.test(text.slice(end, end + 80)) && !CUT_WORD.test(text.slice(end - 1, end + 1));
    if (isStart && isEnd) return true;
  }
  return false;
}

/**
 * Whether a user's message has this address among the user's own words. Who steers a model could
 * otherwise have it open addresses that tell what it has read.
 */
export function isAddressWritten(message: Message, address: string): boolean {
  const text = textOf(message);
  const forms = formsOf(address).filter((form) => form !== '' && text.includes(form));
  // Most messages need no closer look.
  if (forms.length === 0) return false;
  const words = ownWords(message.metadata, readUserText(withoutVideos(text)).typed);
  return forms.some((form) => holds(words, form));
}
