/** So begins the id of a user's message that somebody else wrote: in the file of a chat, or an app. */
export const FOREIGN_MESSAGE = 'foreign_';

/** What a message quotes from other chats, from documents and from answers. */
const QUOTES = /^【[^\n】]*引用[^\n】]*】\n[^]*?(?:【引用结束】|(?![^]))|^>.*$/gm;

/** What can follow an address: a blank, a bracket, the end of a sentence, or Chinese without a blank. */
const AFTER_ADDRESS = /^\/?(?:[.,;:!?]*(?:\s|$)|[)\]}>"'`*|]|[^\0-\u007F])/;
/** Only the beginning of a Chinese word. */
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
 * Whether the user wrote this address into a message, rather than quoted it. Who steers a model could
 * otherwise have it open addresses that tell what it has read. `readTyped` gives what was typed, of a
 * message that may also hold files.
 */
export function isAddressWritten(
  message: string,
  address: string,
  readTyped: (message: string) => string,
): boolean {
  const forms = formsOf(address).filter((form) => form !== '' && message.includes(form));
  // Most messages need no closer look.
  if (forms.length === 0) return false;
  const typed = readTyped(message).replace(QUOTES, '');
  return forms.some((form) => holds(typed, form));
}
