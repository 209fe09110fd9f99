const HEADING = String.raw`【(?=[^\n【】]*引用)[^\n【】]*】\n`;
const END = '【引用结束】';
/** What a message quotes from other chats, from documents and from answers. */
const QUOTATION = new RegExp(`${HEADING}[^]*?${END}`, 'g');
/** Behind other words a heading without an end may be a mere mention. */
const OPEN_QUOTATION = new RegExp(`^${HEADING}[^]*|^>[^\\n]*`, 'gm');

function withoutQuotes(text: string): string {
  // Behind the last end each heading would search the rest of the text in vain.
  const end = text.lastIndexOf(END) + END.length;
  const closed = text.slice(0, end).replace(QUOTATION, '');
  return (closed + text.slice(end)).replace(OPEN_QUOTATION, '');
}

interface MessageMark {
  /** Somebody else may have written the message, or a part of it. */
  readonly foreign?: true | undefined;
}

/** What the user wrote in a message, without quotations; `text` is what people see. */
export const ownWords = ({ foreign }: MessageMark, text: string): string =>
  foreign ? '' : withoutQuotes(text);
