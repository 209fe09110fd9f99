/** The documents that the library can make: what the user types, and the file it becomes. */

export const officeDocumentKinds = {
  docx: { label: 'Word 文档', hint: '输入正文，每行一个段落' },
  xlsx: { label: 'Excel 表格', hint: '从表格粘贴数据，制表符分列，换行分行' },
  pptx: { label: 'PPT 幻灯片', hint: '首行是标题，下面写正文。另起一行输入 --- 分页' },
  md: { label: 'Markdown 文档', hint: '输入 Markdown 正文' },
  html: { label: 'HTML 网页', hint: '输入 HTML 源码' },
  txt: { label: '纯文本文档', hint: '输入文本' },
  csv: { label: 'CSV 表格', hint: '用逗号分列，换行分行' },
  link: { label: '链接', hint: 'https://' },
} as const;
export type DocumentKind = keyof typeof officeDocumentKinds;

export const MOST_CONTENT = 32_000;

export interface NewDocument {
  readonly kind: DocumentKind;
  /** The name with its extension. */
  readonly name: string;
  readonly body: string;
}

/** The core makes these from plain text. */
export const isOfficeKind = (kind: DocumentKind): boolean => /^(?:docx|xlsx|pptx)$/.test(kind);

export const extensionOf = (kind: DocumentKind): string => (kind === 'link' ? 'md' : kind);

export const defaultName = (kind: DocumentKind): string =>
  kind === 'link' ? '' : `未命名${officeDocumentKinds[kind].label.split(' ').at(-1)}`;

function readName(typed: string, extension: string): string {
  const name = typed.trim();
  const ending = `.${extension}`;
  const bare = name.toLowerCase().endsWith(ending) ? name.slice(0, -ending.length).trim() : name;
  if (!bare || /[<>:"/\\|?*\p{Cc}]/u.test(bare)) throw new Error('请填写有效的文件名。');
  return bare;
}

function linkText(name: string, typed: string): string {
  const url = URL.parse(typed.trim());
  const isWebAddress = url && /^https?:$/.test(url.protocol) && !url.username && !url.password;
  if (!isWebAddress) throw new Error('请输入有效的 HTTP 或 HTTPS 链接。');
  return `# ${name}\n\n<${url.href}>\n`;
}

const emptyPage = (name: string): string =>
  `<!doctype html>
<html lang="zh-CN">
<head><meta charset="utf-8"><title>${name.replaceAll('&', '&amp;')}</title></head>
<body>
</body>
</html>
`;

/** Fails with a text for the user. */
export function readNewDocument(kind: DocumentKind, typedName: string, body: string): NewDocument {
  const extension = extensionOf(kind);
  const name = readName(typedName, extension);
  const document = { kind, name: `${name}.${extension}` };
  if (kind === 'link') return { ...document, body: linkText(name, body) };
  return { ...document, body: kind === 'html' && !body ? emptyPage(name) : body };
}
