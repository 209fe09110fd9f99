/** Writes `mask` in place of every occurrence of a secret. Do it before a text is shortened. */
export function hideSecret(text: string, secret: string, mask = '***'): string {
  return secret === '' ? text : text.replaceAll(secret, mask);
}

/** For logs: parameters go without their values, which can be tokens, prompts or whole recipes. */
export function describeLink(link: string): string {
  const url = URL.parse(link);
  if (!url) return 'an invalid link';
  const names = [...new Set(url.searchParams.keys())];
  const query = names.map((name) => `${encodeURIComponent(name)}=REDACTED`).join('&');
  return `${url.protocol}//${url.host}${query && `?${query}`}`;
}
