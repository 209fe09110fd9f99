import { createElement, use } from 'react';
import { fileExtension, mimeTypeForPath } from '../../agent/paths.ts';
import { useLoaded } from '../../lib/useLoaded.ts';
import { LazyEmployeePreview } from '../bodies.tsx';
import { MediaPreview } from '../media/MediaPreview.tsx';
import { TextPreview } from '../media/TextPreview.tsx';
import { MarkdownContext } from '../workspaceContext.ts';
import { DocumentPage } from './DocumentPage.tsx';
import { TabNote } from './TabNote.tsx';

const MAX_MARKDOWN_BYTES = 1024 * 1024;
const DOCUMENTS = new Set(['docx', 'pptx', 'xlsx', 'pdf', 'txt', 'csv', 'tsv', 'json', 'html']);

async function readMarkdown(file: File) {
  const text = await file.text();
  // The second half of a character beyond the basic plane does not count.
  return { text, count: text.replace(/[\s\udc00-\udfff]+/g, '').length };
}

function MarkdownPreview({ file }: { file: File }) {
  const markdown = use(MarkdownContext);
  const { value, hasFailed } = useLoaded(file, readMarkdown);
  if (hasFailed) return <TabNote isAlert>读取失败</TabNote>;
  if (!value) return <TabNote>正在读取文档…</TabNote>;
  return (
    <DocumentPage>
      {createElement(markdown, { content: value.text, localDocument: true })}
      <footer className="mt-6 text-xs text-text-tertiary tabular-nums">{value.count} 字</footer>
    </DocumentPage>
  );
}

interface FilePreviewProps {
  file: File;
  active: boolean;
  fallback?: string | undefined;
}

export function FilePreview({ file, active, fallback }: FilePreviewProps) {
  const extension = fileExtension(file.name);
  if (extension === 'md' || extension === 'markdown') {
    if (file.size <= MAX_MARKDOWN_BYTES) return <MarkdownPreview file={file} />;
    return <TabNote isAlert>Markdown 文件超过 1 MB，请在本地打开。</TabNote>;
  }
  if (/^(?:image|video|audio)\//.test(mimeTypeForPath(file.name) ?? file.type)) {
    return <MediaPreview name={file.name} file={file} active={active} fallback={fallback} />;
  }
  return DOCUMENTS.has(extension) ? (
    <LazyEmployeePreview file={file} />
  ) : (
    <TextPreview file={file} />
  );
}
