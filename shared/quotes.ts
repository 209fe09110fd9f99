/** What a message quotes from other chats, from documents and from answers. */
const QUOTES = /^【[^\n】]*引用[^\n】]*】\n[^]*?(?:【引用结束】|(?![^]))|^>.*$/gm;

/** What the user has written into a message, rather than quoted. */
export const withoutQuotes = (message: string): string => message.replace(QUOTES, '');
