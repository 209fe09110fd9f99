/** Where credits can be bought, when the notice names a web page. */
export function topUpUrlOf(data: unknown): string | undefined {
  if (typeof data !== 'object' || data === null || !('top_up_url' in data)) return undefined;
  const { top_up_url: text } = data;
  const url = typeof text === 'string' ? URL.parse(text.trim()) : null;
  return url && /^https?:$/.test(url.protocol) ? url.href : undefined;
}
