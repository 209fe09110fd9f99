/*
 * Shows a picture, video or sound from the first source that still works. The streamed address or
 * the file's object URL comes first, then the chat's copy; each error adds the current source to
 * the failed ones, and the next render moves on. When none is left, a note takes the place of the
 * media.
 */
import { useEffect, useRef, useState } from 'react';
import { mimeTypeForPath } from '../../agent/paths.ts';
import { MOST_PIXELS } from '../../lib/pictureSize.ts';
import { useObjectUrl } from '../../lib/useObjectUrl.ts';
import { TabNote } from '../tabs/TabNote.tsx';
import { ForeignImage } from '../../shell/ui/ForeignImage.tsx';

interface PlayerProps {
  kind: 'video' | 'audio';
  name: string;
  source: string;
  active: boolean;
  onError: () => void;
}

/**
 * The capital in Kind matters: JSX takes a lowercase name as a literal tag, a capitalised one as a
 * variable holding the tag.
 */
function Player({ kind: Kind, name, source, active, onError }: PlayerProps) {
  const player = useRef<HTMLVideoElement>(null);
  useEffect(() => {
    // Only pauses; coming back to the tab does not start playback again.
    if (!active) player.current?.pause();
  }, [active]);
  return (
    <Kind
      ref={player}
      controls
      preload="metadata"
      aria-label={name}
      src={source}
      className={Kind === 'video' ? 'min-h-0 w-full rounded-[8px] bg-black' : 'w-full'}
      onError={onError}
    />
  );
}

interface MediaPreviewProps {
  name: string;
  /** A player pauses when its tab leaves the screen. */
  active: boolean;
  file?: File | undefined;
  /** Where the core streams the file. */
  url?: string | undefined;
  /** The chat's copy, always an image. */
  fallback?: string | undefined;
}

export function MediaPreview({ name, active, file, url, fallback }: MediaPreviewProps) {
  const objectUrl = useObjectUrl(file);
  const [failed, setFailed] = useState<readonly string[]>([]);
  // The object URL is not there yet, so drawing nothing keeps the decoding alert from flashing up.
  if (file && !url && !objectUrl) return null;
  const source = [url ?? objectUrl, fallback].find((known) => known && !failed.includes(known));
  if (!source)
    return <TabNote isAlert>无法解码该媒体，请检查文件是否完整，或使用本地应用打开。</TabNote>;

  // The name decides before the type that the file itself reports. An unknown type ends up in the
  // audio player.
  const type = mimeTypeForPath(name) ?? file?.type ?? '';
  // The copy is drawn as an image even when the name says video.
  const isCopy = source === fallback;
  const onError = () => setFailed([...failed, source]);
  return (
    <div className="flex min-h-0 flex-1 flex-col items-center justify-center gap-2 px-3 pb-3">
      {isCopy && <p className="text-xs text-text-secondary">正在显示对话中的图片副本</p>}
      {isCopy || type.startsWith('image/') ? (
        <ForeignImage
          src={source}
          mostPixels={MOST_PIXELS}
          alt={name}
          className="min-h-0 max-w-full object-contain"
          onError={onError}
        />
      ) : (
        <Player
          kind={type.startsWith('video/') ? 'video' : 'audio'}
          name={name}
          source={source}
          active={active}
          onError={onError}
        />
      )}
    </div>
  );
}
