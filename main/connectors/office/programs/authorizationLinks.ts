import { isWithin, parsePlainHttps } from '../../../../shared/cloudDocs.ts';
import type { OfficeCliId } from '../officeConnectors.ts';

const wpsDomains = ['kdocs.cn', 'wps.cn', 'wps.com'];
const officialDomains: Record<OfficeCliId, readonly string[]> = {
  feishu: ['feishu.cn', 'larksuite.com', 'larkoffice.com'],
  kdocs: wpsDomains,
  wps365: wpsDomains,
};

const AUTHORIZING = /auth|login|device|activate|verify|config|connect|cli/i;
/** How much of a line that has not ended is kept. */
const LONGEST_REST = 4_000;

function findAuthorizationLink(connector: OfficeCliId, text: string): string | undefined {
  // The escape character begins the colours that terminals show.
  const candidates = text.replaceAll('\u001B', ' ').match(/https?:\/\/[^\s"'<>]+/g) ?? [];
  const secure = candidates.map((candidate) => candidate.replace(/^http:/, 'https:'));
  return secure.find((candidate) => {
    const url = parsePlainHttps(candidate);
    const isOfficial = url && isWithin(url.hostname, officialDomains[connector]);
    return isOfficial && AUTHORIZING.test(url.pathname);
  });
}

/** Takes a tool's output piece by piece and tells of the first official link in its full lines. */
export function watchForLink(
  connector: OfficeCliId,
  onLink: (url: string) => void,
): (text: string) => void {
  let rest = '';
  let isFound = false;
  return (text) => {
    if (isFound) return;
    const output = rest + text;
    const end = output.lastIndexOf('\n') + 1;
    rest = output.slice(end).slice(-LONGEST_REST);
    const link = findAuthorizationLink(connector, output.slice(0, end));
    if (link === undefined) return;
    isFound = true;
    onLink(link);
  };
}
