import { CodeXml, Eye, FolderSearch, RefreshCw, SquareArrowOutUpRight } from 'lucide-react';
import { type Ref, useState } from 'react';
import { hasCodeLanguage } from '../../../shared/codeLanguages.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { baseName, splitUnderRoot } from '../../agent/paths.ts';
import { FileName } from '../../shell/files/FileName.tsx';
import { formatFileSize } from '../../shell/files/fileKinds.ts';
import { FileTypeIcon } from '../../shell/files/FileTypeIcon.tsx';
import { Button } from '../../shell/ui/Button.tsx';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import type { Reading, TabContent } from './tabContent.ts';
import { tabTooltip } from './workspaceTabs.ts';

const failures = {
  previewReveal: '无法定位该文件',
  previewInCode: '无法启动 VS Code，请确认已安装。',
};

interface FileHeaderProps {
  reading: Reading;
  content: TabContent;
  locked: boolean;
  reload: () => void;
  /** Given for a file that has both a preview and a source. */
  source: { isShown: boolean; toggle: () => void } | undefined;
  actionsRef: Ref<HTMLDivElement>;
}

export function FileHeader({
  reading,
  content,
  locked,
  reload,
  source,
  actionsRef,
}: FileHeaderProps) {
  const { tab, folder } = reading;
  const { file, media, error } = content;
  const [failure, setFailure] = useState<{ reading: Reading; text: string }>();
  const place = tab.file ? undefined : splitUnderRoot(folder, tab.path);
  const size = (media ?? file)?.size;

  function handOver(operation: keyof typeof failures) {
    if (!place) return;
    setFailure(undefined);
    desktopBridge[operation](folder, place.parts, place.name).catch(() =>
      setFailure({ reading, text: failures[operation] }),
    );
  }

  return (
    <>
      <header
        data-chat-file={tab.path}
        data-chat-root={folder}
        className="ov-preview-actions @container flex h-11 shrink-0 items-center gap-1.5 pr-3 pl-3.5 text-sm"
      >
        <FileTypeIcon name={tab.path} className="size-4" />
        {/* A size that has no room beside the name wraps out of sight. */}
        <div className="flex h-5 min-w-0 flex-1 flex-wrap items-center gap-x-1.5 overflow-hidden">
          <b title={tabTooltip(tab)} className="min-w-0">
            <FileName name={baseName(tab.path)} />
          </b>
          <span className="text-xs text-text-tertiary tabular-nums">
            {size !== undefined && formatFileSize(size)}
          </span>
        </div>
        {!tab.file && (
          <IconButton size="sm" label="重新读取" onClick={reload}>
            <RefreshCw aria-hidden />
          </IconButton>
        )}
        {place && (file || media || error) && (
          <IconButton size="sm" label="在文件夹中显示" onClick={() => handOver('previewReveal')}>
            <FolderSearch aria-hidden />
          </IconButton>
        )}
        {source && (
          <Button
            size="xs"
            variant="outline"
            title={source.isShown ? '返回预览' : '编辑源代码'}
            disabled={locked}
            onClick={source.toggle}
          >
            {source.isShown ? <Eye aria-hidden /> : <CodeXml aria-hidden />}
            <span className="@max-sm:sr-only">{source.isShown ? '预览' : '源码'}</span>
          </Button>
        )}
        {place && file && hasCodeLanguage(place.name) && (
          <IconButton
            size="sm"
            label="在 VS Code 中打开"
            disabled={locked}
            onClick={() => handOver('previewInCode')}
          >
            <SquareArrowOutUpRight aria-hidden />
          </IconButton>
        )}
        <div ref={actionsRef} className="flex shrink-0 items-center gap-1.5 empty:hidden" />
      </header>
      {failure?.reading === reading && (
        <p role="alert" className="px-3.5 pb-2 text-xs text-text-danger">
          {failure.text}
        </p>
      )}
    </>
  );
}
