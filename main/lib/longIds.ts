/** The services write these ids as text or as numbers; here they are always text. */
const textIds = ['msg_id', 'msgid', 'publish_id', 'media_id', 'article_id'];

/** For `JSON.parse`: ids, and whole numbers too long for JavaScript, come out as text. */
export function keepLongIds(key: string, value: unknown, context?: { source?: string }): unknown {
  if (typeof value !== 'number') return value;
  const text = context?.source ?? String(value);
  const isCut = !Number.isSafeInteger(value) && /^-?\d+$/.test(text);
  return isCut || textIds.includes(key) ? text : value;
}
