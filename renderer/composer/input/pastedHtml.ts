import TurndownService from 'turndown';

function createConverter(): TurndownService {
  const converter = new TurndownService({
    headingStyle: 'atx',
    bulletListMarker: '-',
    codeBlockStyle: 'fenced',
  });
  // A link over two lines would not be one any more.
  converter.addRule('link-on-one-line', {
    filter: (node) => node.nodeName === 'A' && /\n/.test(node.textContent ?? ''),
    replacement: (content, node) => {
      const address = node instanceof Element ? node.getAttribute('href') : null;
      const text = content.replaceAll(/[\r\n]+/g, ' ').trim();
      return address === null ? text : `[${text}](${address})`;
    },
  });
  converter.addRule('address-as-text', {
    filter: (node) => node instanceof HTMLAnchorElement && saysItsAddress(node),
    replacement: (content) => content,
  });
  converter.addRule('table-by-tabs', {
    filter: (node) => node instanceof HTMLTableElement && isDataTable(node),
    replacement: (_content, node) => `\n\n${node instanceof HTMLTableElement && textOf(node)}\n\n`,
  });
  // The text is read as it stands, by the user and by the model.
  converter.escape = (text) => text;
  return converter;
}

const saysItsAddress = ({ textContent, href }: HTMLAnchorElement): boolean =>
  [href, href.replace(/\/$/, ''), href.replace(/^mailto:/, '')].includes(textContent.trim());

/** Pages and mails that are laid out by tables have them inside each other. */
const isDataTable = (table: Element): boolean => !table.querySelector('table');

const textOf = ({ rows }: HTMLTableElement): string =>
  Array.from(rows, ({ cells }) =>
    Array.from(cells, ({ textContent }) => textContent.trim().replaceAll(/\s+/g, ' ')).join('\t'),
  ).join('\n');

/** Whether only cells of a spreadsheet were copied: their plain text keeps rows and columns. */
function isOnlyTable(body: HTMLElement): boolean {
  const tables = [...body.querySelectorAll('table')];
  if (tables.length === 0 || !tables.every(isDataTable)) return false;
  const rest = body.cloneNode(true) as HTMLElement;
  for (const element of rest.querySelectorAll('table, style')) element.remove();
  return rest.textContent.trim() === '';
}

/** Pasted HTML as Markdown; empty where its plain text says as much or more. */
export function markdownOfLinks(html: string): string {
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  if (!body.querySelector('a[href]') || isOnlyTable(body)) return '';
  return createConverter().turndown(body).trim();
}
