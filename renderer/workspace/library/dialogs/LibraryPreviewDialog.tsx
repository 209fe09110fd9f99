/*
 * Shows a file read-only in a large dialog, with a viewer picked by the file's name, and offers to
 * import it where the caller allows that and its format can be imported. The content is not
 * inspected to choose the viewer.
 */
import { BookPlus } from 'lucide-react';
import { mediaTypeOf } from '../../../shell/files/fileKinds.ts';
import { formatBytes } from '../../../shell/texts/formats.ts';
import { Button } from '../../../shell/ui/Button.tsx';
import { DialogFooter } from '../../../shell/ui/Dialog.tsx';
import { DialogFrame } from '../../../shell/ui/DialogFrame.tsx';
import { LazyEmployeePreview } from '../../bodies.tsx';
import { MediaPreview } from '../../media/MediaPreview.tsx';
import { TextPreview } from '../../media/TextPreview.tsx';
import { FileActionsSlot } from '../../tabs/FileActions.tsx';
import { TabNote } from '../../tabs/TabNote.tsx';
import { PlainName } from '../PlainName.tsx';
import { isImportable } from './importableText.ts';

/**
 * Both patterns look at the last extension and ignore case, so "A.PDF" matches.
 */
const DOCUMENT = /\.(?:docx|xlsx|pptx|pdf|txt|md|json|csv|tsv)$/i;
const SOURCE_TEXT = /\.(?:markdown|html?|svg)$/i;

/**
 * The first match wins: source text, then documents, then media, and a note for everything else.
 * "a.md" goes to the document viewer but "a.markdown" to the text viewer.
 */
function Preview({ file }: { file: File }) {
  const { name } = file;
  // Tested before the media types, so an SVG is shown as its source text and not as a picture.
  if (SOURCE_TEXT.test(name)) return <TextPreview file={file} />;
  if (DOCUMENT.test(name)) return <LazyEmployeePreview file={file} />;
  // The pattern spans the whole value, so mediaTypeOf must give the bare "image", "audio" or
  // "video"; "image/png" would not match.
  if (/^(?:image|audio|video)$/.test(mediaTypeOf(name))) {
    return <MediaPreview name={name} file={file} active />;
  }
  return <TabNote>此格式暂不支持在线预览，请下载后在本地查看。</TabNote>;
}

interface LibraryPreviewDialogProps {
  file: File;
  close: () => void;
  /** Absent where nothing may be imported. */
  importKnowledge: (() => void) | undefined;
}

/**
 * The import button needs both the callback, which stands for permission, and a name that
 * isImportable accepts.
 */
export function LibraryPreviewDialog({ file, close, importKnowledge }: LibraryPreviewDialogProps) {
  return (
    <DialogFrame
      title={<PlainName>{file.name}</PlainName>}
      description={`只读预览 · ${formatBytes(file.size)}`}
      className="h-[min(760px,calc(100vh-4rem))] sm:max-w-[860px]"
      onClose={close}
    >
      <div className="-mx-3 flex min-h-0 flex-1 flex-col rounded-[10px] bg-background-secondary pt-2">
        {/* The title names the file already. */}
        <FileActionsSlot value={null}>
          <Preview file={file} />
        </FileActionsSlot>
      </div>
      {importKnowledge && isImportable(file.name) && (
        <DialogFooter>
          <Button variant="outline" size="sm" onClick={importKnowledge}>
            <BookPlus aria-hidden />
            加入企业知识库
          </Button>
        </DialogFooter>
      )}
    </DialogFrame>
  );
}
