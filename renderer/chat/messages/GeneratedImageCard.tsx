/*
 * Shows a picture made by a tool, with buttons to save it and to open its folder, and a dialog
 * that enlarges it. A successful save stores the path returned by the bridge, which from then on
 * takes precedence over the tool's own path. Errors from either bridge call end in a toast.
 */
import { Download, FolderOpen } from 'lucide-react';
import { memo, useRef, useState } from 'react';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { sanitizeOutputPath, wholePath } from '../../agent/paths.ts';
import { toast } from '../../shell/toasts/toasts.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { Dialog, DialogContent, DialogTitle } from '../../shell/ui/Dialog.tsx';
import { recordUsageEvent } from '../../shell/usageEvents.ts';
import { ForeignImage } from '../../shell/ui/ForeignImage.tsx';

interface GeneratedImageCardProps {
  /** The bytes in base64. */
  data: string;
  mimeType: string;
  /** Where the tool saved the image; a relative path starts at `root`, the chat's folder. */
  filePath?: string | undefined;
  root?: string;
  alt?: string;
}

export const GeneratedImageCard = memo(function GeneratedImageCard({
  data,
  mimeType,
  filePath,
  root = '',
  alt = '生成的图片',
}: GeneratedImageCardProps) {
  const [isSaving, setIsSaving] = useState(false);
  // Stays undefined until a save succeeds; it belongs to this mounted card and is gone when the
  // card is.
  const [savedPath, setSavedPath] = useState<string>();
  const [isZoomed, setIsZoomed] = useState(false);
  // A second click may come before the button is drawn as busy.
  const saving = useRef(false);
  // A saved copy wins over the tool's file. Otherwise root `/project` and `out/a.png` give
  // `/project/out/a.png`. With neither path the value is empty and the folder button is not drawn.
  const shownPath = savedPath ?? (filePath && wholePath(root, filePath));

  const save = async () => {
    if (saving.current) return;
    // Set before the first await, so a second click in the same moment returns above. The state
    // beside it only changes the look of the button at the next draw.
    saving.current = true;
    setIsSaving(true);
    try {
      const source = `data:${mimeType};base64,${data}`;
      const { canceled, filePath: path } = await desktopBridge.orvaneSaveImage(source);
      // Cancelling the save dialog is no error: no toast appears, and a path from an earlier save
      // stays.
      if (!canceled) {
        recordUsageEvent('image');
        setSavedPath(path);
        toast.success('图片已保存');
      }
    } catch (error) {
      toast.error(getErrorMessage(error) || '保存图片失败');
    } finally {
      // Runs after success, cancelling and failure alike; a lock left set would block every later
      // save.
      saving.current = false;
      setIsSaving(false);
    }
  };
  const showInFolder = async () => {
    try {
      // The button exists only with a path, so the empty string merely satisfies the type.
      await desktopBridge.orvaneShowImageInFolder(shownPath ?? '');
    } catch (error) {
      toast.error(getErrorMessage(error) || '无法打开图片所在文件夹');
    }
  };

  // Shared by the small picture and the enlarged one, so both carry the same file attributes: the
  // cleaned path from the tool, and the whole path that the folder button opens.
  const image = {
    src: `data:${mimeType};base64,${data}`,
    'data-chat-file': filePath && sanitizeOutputPath(filePath),
    'data-saved-path': shownPath,
  };
  // The buttons are hidden by opacity alone, so they can still be reached by the Tab key, and
  // focus inside the figure makes them visible.
  return (
    <figure className="group/image relative mt-4 min-h-12 w-fit max-w-full min-w-56">
      <button
        type="button"
        title="双击放大图片"
        className="block max-w-full cursor-zoom-in rounded-lg"
        onDoubleClick={() => setIsZoomed(true)}
        // Pressed by a key: there is no second click to wait for.
        onClick={(event) => event.detail === 0 && setIsZoomed(true)}
      >
        <ForeignImage {...image} alt={alt} className="max-h-[520px] max-w-full rounded-lg border" />
      </button>
      <div className="absolute right-2 bottom-2 flex gap-1.5 opacity-0 group-focus-within/image:opacity-100 group-hover/image:opacity-100">
        {shownPath && (
          <Button
            size="sm"
            variant="outline"
            aria-label="在文件夹中打开图片"
            title="在文件夹中打开图片"
            onClick={() => void showInFolder()}
          >
            <FolderOpen aria-hidden />
            打开文件夹
          </Button>
        )}
        <Button
          size="sm"
          variant="outline"
          aria-label="下载图片"
          title="下载图片"
          disabled={isSaving}
          onClick={() => void save()}
        >
          <Download aria-hidden />
          {isSaving ? '保存中…' : '下载'}
        </Button>
      </div>
      <Dialog open={isZoomed} onOpenChange={setIsZoomed}>
        <DialogContent
          overlayClassName="bg-black/80"
          className="h-[90vh] max-h-none w-[90vw] max-w-none place-items-center overflow-hidden border-0 bg-transparent p-0 shadow-none sm:max-w-none [&>button]:bg-black/60 [&>button]:text-white [&>button]:hover:bg-black/80 [&>button]:hover:text-white"
        >
          <DialogTitle className="sr-only">图片预览</DialogTitle>
          <ForeignImage
            {...image}
            alt={`放大的${alt}`}
            className="size-full min-h-0 object-contain"
          />
        </DialogContent>
      </Dialog>
    </figure>
  );
});
