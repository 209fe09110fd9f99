/*
 * Shows one library file in an online editor that runs in a native view laid over a placeholder
 * element. A session object owns the connection: the effect opens it with a way to get the
 * editor's address, its state drives the toolbar text and the failure note, and its place function
 * receives the placeholder's bounds. Leaving the view or changing the file closes the session.
 */
import { ArrowLeft } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { LibraryFile } from '../../../shared/library.ts';
import { coreErrorText } from '../../agent/bridge.ts';
import { useStore } from '../../lib/store.ts';
import { openLibraryOfficeEditor } from '../../shell/files/libraryFiles.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { CloudDocSession } from '../web/cloudDocSession.ts';
import { useNativeViewBounds } from '../web/useNativeViewBounds.ts';
import { ViewPlaceholder, ViewToolbar } from '../web/ViewParts.tsx';
import type { Library } from './library.ts';

const LOST = '连接已断开，请重新打开文档。';
/**
 * What the session reports for each way to fail. An error's own text comes first, and the general
 * sentence serves when that text is empty.
 */
const texts = {
  unopened: (error: unknown) => coreErrorText(error) || '无法打开文档，请稍后重试。',
  closed: LOST,
  unplaced: '暂时无法显示文档。',
};

interface OnlineDocumentViewProps {
  library: Library;
  item: LibraryFile;
}

/** Edits an Office file of the library in the service's online editor. */
export function OnlineDocumentView({ library, item: { id, name } }: OnlineDocumentViewProps) {
  // The initializer runs once, so the same session survives every render; the effect and the retry
  // button rely on that.
  const [session] = useState(() => new CloudDocSession(() => undefined, texts));
  const { view, page, failure: refusal } = useStore(session.state);
  // A refusal by the session outranks an error of the loaded page. Either one also turns off the
  // flag given to useNativeViewBounds and puts the failure text in the placeholder.
  const failure = refusal ?? (page?.error ? LOST : undefined);
  const placeholder = useNativeViewBounds(view, !failure, session.place);
  useEffect(() => {
    const { username, target } = library;
    // The address is requested inside the callback, so each run of it asks for a fresh one instead
    // of reusing an old one.
    session.open(async () => {
      const url = await openLibraryOfficeEditor(target, id);
      return { action: 'office', username, url };
    });
    return session.close;
  }, [session, library, id]);
  const status = !page || page.loading ? '正在打开…' : '云端文档';
  return (
    <section aria-label="在线文档" className="flex h-full flex-col pt-12">
      <ViewToolbar>
        <Button size="sm" variant="ghost" onClick={library.leaveEditor}>
          <ArrowLeft aria-hidden />
          返回资料库
        </Button>
        <b className="ml-2 min-w-0 truncate [text-autospace:no-autospace]">{name}</b>
        <output className="ml-2 shrink-0 text-xs text-text-tertiary">
          {failure ? '连接异常' : status}
        </output>
      </ViewToolbar>
      <ViewPlaceholder
        ref={placeholder}
        failure={failure}
        retry={session.retry}
        retryLabel="重新打开"
        note="正在打开文档…"
      />
    </section>
  );
}
