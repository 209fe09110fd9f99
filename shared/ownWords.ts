const HEADING = String.raw`【(?=[^\n【】]*引用)[^\n【】]*】\n`;
/**
 * What a message quotes from other chats, from documents and from answers. Behind other words a heading
 * may be a mere mention: it needs the end of its quotation.
 */
const QUOTES = new RegExp(`${HEADING}[^]*?【引用结束】|^${HEADING}[^]*|^>[^\\n]*`, 'gm');

interface MessageMark {
  /** Somebody else may have written the message, or a part of it. */
  readonly foreign?: true | undefined;
}

/** Of a user's message only what the user wrote, without quotations; `text` is what people see. */
export const ownWords = ({ foreign }: MessageMark, text: string): string =>
  foreign ? '' : text.replace(QUOTES, '');
