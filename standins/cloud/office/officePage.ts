/*
 * Shows the text and tables of a stored Office file as a read-only web page behind a random
 * address that works for ten minutes. openOfficeLink puts a code into the service's officeLinks
 * map and returns the address. The route later takes the code from the path, finds the file in the
 * linked space, reads its blocks and renders them. The two halves meet only in that map, and the
 * code in the address stands in for a credential.
 */
import { randomBytes } from 'node:crypto';
import { Refusal, type Route, type Service } from '../contract.ts';
import { demoPage, escape } from '../demoPage.ts';
import type { Space } from '../library/spaces.ts';
import { type Block, isOfficeFile, readOfficeFile } from './readOffice.ts';

const LINK_LIFE_MS = 600_000;

/** Whoever knows the address may read the file, so each opening has one of its own. */
export interface OfficeLink {
  space: Space;
  fileId: string;
  until: number;
}

export function openOfficeLink(
  { officeLinks, now, origin }: Service,
  space: Space,
  { id, name }: { id: string; name: string },
) {
  if (!isOfficeFile(name)) throw new Refusal(400, '此文件格式不能在线打开。');
  // Ended links are cleared out only when another one is opened, so the route has to compare
  // `until` for itself. A Map allows deleting entries while it is being walked.
  for (const [code, { until }] of officeLinks) if (until <= now()) officeLinks.delete(code);
  // 32 bytes make 43 base64url characters without padding, which is the exact length that the
  // route's pattern asks for.
  const code = randomBytes(32).toString('base64url');
  officeLinks.set(code, { space, fileId: id, until: now() + LINK_LIFE_MS });
  return { url: `${origin()}/orvane/office/open/${code}` };
}

const tagByKind = { page: 'h2', heading: 'h3', paragraph: 'p' } as const;
/**
 * Picks cells for right alignment: '-1,234.5' and '12%' match, while '3 kg' does not.
 */
const isFigure = (text: string) => /^-?[\d,.]+%?$/.test(text);

function toHtml(block: Block): string {
  if (block.kind !== 'table') {
    const tag = tagByKind[block.kind];
    return `<${tag}>${escape(block.text)}</${tag}>`;
  }
  const rows = block.rows.map((row, index) => {
    const tag = index === 0 ? 'th' : 'td';
    const cells = row.map((text) => {
      return `<${tag}${isFigure(text) ? ' class="figure"' : ''}>${escape(text)}</${tag}>`;
    });
    return `<tr>${cells.join('')}</tr>`;
  });
  return `<div class="table"><table>${rows.join('')}</table></div>`;
}

const style = `
h2 { margin: 32px 0 12px; color: var(--quiet); font-size: 14px; font-weight: 600 }
h2:first-child { margin-top: 0 }
h3 { margin: 20px 0 8px; font-size: 18px; line-height: 1.5 }
p { margin: 0 0 8px; white-space: pre-wrap }
.table { overflow-x: auto; margin: 12px 0 }
table { border-collapse: collapse; font-size: 14px }
th, td { padding: 4px 12px; border: 1px solid var(--line); text-align: left; white-space: pre-wrap }
th { background: var(--ground); font-weight: 600 }
.figure { text-align: right; font-variant-numeric: tabular-nums }
`;

function pageOf(title: string, blocks: Block[]) {
  // Without blocks the joined string is empty and thus falsy, so the page says that there is no
  // text instead of staying blank.
  const content = blocks.map(toHtml).join('\n') || '<p>这个文件里没有文字。</p>';
  return demoPage({ title, note: '只读，仅显示文字和表格', content, style });
}

export function officeRoutes({ officeLinks, files, now }: Service): Route[] {
  return [
    {
      method: 'GET',
      path: /^\/orvane\/office\/open\/[\w-]{43}$/,
      credential: 'none',
      answer: async ({ path }) => {
        // The file is looked up afresh at each request, so one that has left the space since gives
        // the same 404 as an unknown or ended code.
        const link = officeLinks.get(path.split('/').at(-1) ?? '');
        const file = link?.space.files.find(({ id }) => id === link.fileId);
        if (!link || !file || link.until <= now()) {
          throw new Refusal(404, '链接已失效，请从资料库重新打开文档。');
        }
        const blocks = await readOfficeFile(file.name, files.read(file.id)).catch(() => {
          throw new Refusal(422, '文档内容无法读取，文件可能已损坏。');
        });
        return pageOf(file.name, blocks);
      },
    },
  ];
}
