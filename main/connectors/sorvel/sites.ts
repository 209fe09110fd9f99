/*
 * Turns what a user typed as a site into a bare https origin, or throws. A pattern picks out the
 * host, the URL parser normalises it, and the name rules then judge the parsed host, so letter
 * case is settled before the lower-case patterns apply.
 */
import { isIP } from 'node:net';
import { SORVEL_SITE } from '../../../shared/sorvel.ts';
import { SorvelError } from './contracts.ts';

export const defaultSorvelSite = SORVEL_SITE;

const LABEL = /^[a-z\d](?:[a-z\d-]{0,61}[a-z\d])?$/;
const innerDomains = new Set(['localhost', 'local', 'internal']);

function isPublicName(host: string): boolean {
  const labels = host.split('.');
  const last = labels.at(-1) ?? '';
  if (isIP(host) !== 0 || host.length > 253 || labels.length < 2) return false;
  return (
    labels.every((label) => LABEL.test(label)) &&
    /^[a-z]{2,63}$/.test(last) &&
    !innerDomains.has(last)
  );
}

/** The https origin of a public name that the user has typed, with or without its scheme. */
export function normalizeSorvelSite(site: unknown = defaultSorvelSite): string {
  const typed = typeof site === 'string' ? site.trim() : '';
  const host = /^(?:https:\/\/)?([a-z\d.-]+)\/?$/i.exec(typed)?.[1];
  const url = host ? URL.parse(`https://${host}`) : null;
  if (url && isPublicName(url.hostname)) return url.origin;
  throw new SorvelError('请填写已确认的 HTTPS 站点域名。');
}
