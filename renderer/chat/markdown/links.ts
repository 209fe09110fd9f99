import { unsafeLinkSchemes } from '../../../shared/links.ts';

/** The address, or nothing when it could run or read something here. */
export function refuseUnsafeUrl(url: string): string {
  const parsed = URL.parse(url);
  return parsed && unsafeLinkSchemes.has(parsed.protocol) ? '' : url;
}

/** An address with a scheme of its own; `C:\` is a drive. */
export function isAbsoluteUrl(target: string): boolean {
  return /^[a-z][a-z\d+.-]+:/i.test(target);
}
