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
  return converter;
}

/** Pasted HTML as Markdown; empty for one without links, which its plain text says as well. */
export function markdownOfLinks(html: string): string {
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  return body.querySelector('a[href]') ? createConverter().turndown(body).trim() : '';
}
