/** What the tabs show beyond media and plain text. The code of each comes at its first use. */
import type { Message } from '../agent/message.ts';
import { atFirstUse } from '../lib/atFirstUse.tsx';
import type { EditorProps } from './tabs/editorProps.ts';
import { TabNote } from './tabs/TabNote.tsx';

// A body fills its tab (`min-h-0 flex-1`) and scrolls by itself.

export const LazyEmployeePreview = atFirstUse(
  async () => (await import('./documents/preview/EmployeePreview.tsx')).EmployeePreview,
  <TabNote>正在打开文档…</TabNote>,
);

export interface CodeEditorProps extends EditorProps {
  /** The path as quotations name the file. */
  path: string;
  quote: ((text: string) => void) | undefined;
}

export const LazyCodeEditor = atFirstUse<CodeEditorProps>(
  async () => (await import('./code/CodeEditor.tsx')).CodeEditor,
  <TabNote>正在加载代码编辑器…</TabNote>,
);

export interface ReviewProps {
  messages: readonly Message[];
  root: string;
  open: (path: string) => void;
  request?: string | undefined;
  path?: string | undefined;
}

export const LazyReview = atFirstUse<ReviewProps>(
  async () => (await import('./review/Review.tsx')).Review,
  <TabNote>正在读取变更…</TabNote>,
);

export const LazyAccountPanel = atFirstUse(
  async () => (await import('../channels/operations/AccountPanel.tsx')).AccountPanel,
  <TabNote>正在打开账号面板…</TabNote>,
);

export const PreviewBrowser = atFirstUse(
  async () => (await import('./web/PreviewBrowser.tsx')).PreviewBrowser,
);

export const CloudDocPage = atFirstUse(
  async () => (await import('./web/CloudDocPage.tsx')).CloudDocPage,
  <TabNote>正在打开文档…</TabNote>,
);
