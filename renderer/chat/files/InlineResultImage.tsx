/*
 * Reads a picture from the project through the desktop bridge and shows it from an object URL.
 * Coming near the screen sets off the read, and the blob it yields becomes the URL.
 */
import { useMemo, useState } from 'react';
import { desktopBridge } from '../../agent/bridge.ts';
import { baseName, splitUnderRoot } from '../../agent/paths.ts';
import { useIsNear } from '../../lib/useIsNear.ts';
import { useLoaded } from '../../lib/useLoaded.ts';
import { useObjectUrl } from '../../lib/useObjectUrl.ts';
import { ForeignImage } from '../../shell/ui/ForeignImage.tsx';

/**
 * Yields undefined without a file, for a path that `splitUnderRoot` does not place under the root,
 * and for content whose type is not an image.
 */
async function readImage(file: { root: string; path: string } | undefined) {
  const place = file && splitUnderRoot(file.root, file.path);
  if (!place) return undefined;
  const { bytes, type } = await desktopBridge.composerRead(file.root, place.parts, place.name);
  return type.startsWith('image/')
    ? new Blob([bytes as Uint8Array<ArrayBuffer>], { type })
    : undefined;
}

interface InlineResultImageProps {
  root: string;
  path: string;
  open: (path: string) => void;
}

/** A picture that a turn left in the project. It is read when it comes near the screen. */
export function InlineResultImage({ root, path, open }: InlineResultImageProps) {
  // The watched `div` is drawn even without a picture, or there would be nothing to observe and
  // the read would never start.
  const [watch, isNear] = useIsNear();
  const file = useMemo(() => (isNear ? { root, path } : undefined), [isNear, root, path]);
  const url = useObjectUrl(useLoaded(file, readImage).value);
  // Keeps the failed URL rather than a flag, so a later URL gets a new try.
  const [failedUrl, setFailedUrl] = useState<string>();
  return (
    <div ref={watch} data-chat-file={path} className="max-w-full">
      {url && url !== failedUrl && (
        <button
          type="button"
          title="在右侧查看图片"
          className="mt-2 mr-2 block rounded-lg"
          onClick={() => open(path)}
        >
          <ForeignImage
            src={url}
            alt={baseName(path)}
            className="max-h-60 max-w-full rounded-lg border"
            onError={() => setFailedUrl(url)}
          />
        </button>
      )}
    </div>
  );
}
