import { CircleAlert } from 'lucide-react';
import { memo, useEffect, useEffectEvent, useState } from 'react';
import { hasCodeLanguage } from '../../../shared/codeLanguages.ts';
import { appEvents, listenAppEvent } from '../../agent/appEvents.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { baseName, splitUnderRoot } from '../../agent/paths.ts';
import { confirmDiscarding } from '../../shell/dialogs/messageBox.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { EmptyState } from '../../shell/ui/EmptyState.tsx';
import { LazyCodeEditor } from '../bodies.tsx';
import { EditablePreview } from '../documents/edit/EditablePreview.tsx';
import { MediaPreview } from '../media/MediaPreview.tsx';
import type { EditorProps } from './editorProps.ts';
import { FileActionsSlot } from './FileActions.tsx';
import { FileHeader } from './FileHeader.tsx';
import { FilePreview } from './FilePreview.tsx';
import { isOutdated, type Reading, type TabContent, useTabContent } from './tabContent.ts';
import { TabNote } from './TabNote.tsx';
import type { WorkspaceTab } from './workspaceTabs.ts';

/** Code that is shown as a document until the user asks for its source. */
const HAS_PREVIEW = /\.(?:html|json)$/i;

interface UnreadableProps {
  path: string;
  folder: string;
  content: TabContent;
  pick: () => void;
  readFrom: (folder: string) => void;
}

function Unreadable({ path, folder, content, pick, readFrom }: UnreadableProps) {
  async function chooseFolder() {
    const start = splitUnderRoot(folder, path) ? folder : path;
    const { canceled, filePaths } = await desktopBridge.directoryChooser(start);
    if (!canceled && filePaths[0]) readFrom(filePaths[0]);
  }
  return (
    <EmptyState
      icon={CircleAlert}
      title={<span role="alert">{content.error}</span>}
      className="flex-1 content-center px-6 text-pretty"
      actions={
        <>
          {!content.isMissing && (
            <Button size="sm" onClick={() => void chooseFolder()}>
              选择项目目录
            </Button>
          )}
          <Button size="sm" variant="outline" onClick={pick}>
            打开本地文件
          </Button>
        </>
      }
    >
      <span className="text-xs wrap-anywhere [text-autospace:no-autospace]">{path}</span>
    </EmptyState>
  );
}

interface FileTabProps extends Pick<EditorProps, 'active' | 'status'> {
  tab: WorkspaceTab;
  quote: ((text: string) => void) | undefined;
  /** Opens the panel's file picker. */
  pick: () => void;
  /** Dirty or busy: nothing may replace the file then. */
  locked: boolean;
}

/** One file of the project, or one that the user picked. */
export const FileTab = memo(function FileTab({
  tab,
  quote,
  pick,
  active,
  locked,
  status,
}: FileTabProps) {
  const [reading, setReading] = useState<Reading>({ tab, folder: tab.root ?? '' });
  if (reading.tab !== tab) {
    setReading({ tab, folder: reading.tab.root === tab.root ? reading.folder : (tab.root ?? '') });
  }
  const [content, onSaved] = useTabContent(reading, locked);
  const [isSource, setSource] = useState(false);
  const [actionsSlot, setActionsSlot] = useState<HTMLElement | null>(null);
  const { path, fallback } = tab;
  const { folder } = reading;
  const { file, media, error } = content;
  const readFrom = (chosen: string) => setReading({ tab, folder: chosen });
  async function readIfOutdated(): Promise<void> {
    if (locked || !(await isOutdated(reading, content))) return;
    setReading((now) => (now === reading ? { tab, folder } : now));
  }
  const followDisk = useEffectEvent(readIfOutdated);
  useEffect(() => {
    if (!active) return undefined;
    // Another program may have changed the file, or a command of the agent.
    const look = () => void followDisk();
    look();
    window.addEventListener('focus', look);
    const stopListening = listenAppEvent(appEvents.SESSION_CONTINUED, look);
    return () => {
      window.removeEventListener('focus', look);
      stopListening();
    };
  }, [active]);
  async function reload(): Promise<void> {
    if (!locked) return readFrom(folder);
    if (!(await confirmDiscarding())) return;
    status(false, false);
    setReading({ tab, folder, isFresh: true });
  }

  function drawBody() {
    if (media || (error && fallback)) {
      return (
        <MediaPreview name={baseName(path)} active={active} url={media?.url} fallback={fallback} />
      );
    }
    if (error) return <Unreadable {...{ path, folder, content, pick, readFrom }} />;
    if (!file) return <TabNote>正在加载…</TabNote>;
    const place = tab.file ? undefined : splitUnderRoot(folder, path);
    const project = place && { root: folder, parts: place.parts };
    const editor = { file, source: tab.file, project, active, status, onSaved };
    if (hasCodeLanguage(path) && (isSource || !HAS_PREVIEW.test(path))) {
      const name = tab.file?.name ?? path;
      return <LazyCodeEditor key={content.version} {...editor} path={name} quote={quote} />;
    }
    return (
      <EditablePreview {...editor} readAgain={() => readFrom(folder)}>
        <FilePreview file={file} active={active} fallback={fallback} />
      </EditablePreview>
    );
  }

  return (
    <>
      <FileHeader
        reading={reading}
        content={content}
        locked={locked}
        reload={() => void reload()}
        source={
          file && HAS_PREVIEW.test(path)
            ? { isShown: isSource, toggle: () => setSource(!isSource) }
            : undefined
        }
        actionsRef={setActionsSlot}
      />
      <div
        data-chat-file={path}
        data-chat-root={folder}
        // While the caret is here, the text stays as it is.
        onBlur={() => void readIfOutdated()}
        className="ov-file-body flex min-h-0 flex-1 flex-col"
      >
        <FileActionsSlot value={actionsSlot}>{drawBody()}</FileActionsSlot>
      </div>
    </>
  );
});
