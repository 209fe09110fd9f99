import { FileName } from '../../shell/files/FileName.tsx';
import type { MessageAttachment } from '../sending/messageAssembly.ts';

interface VideoStatusProps {
  files: readonly (MessageAttachment & { readonly id: string })[];
  /** The model gets the videos as they are. */
  isNative: boolean;
}

/** Tells for each attached video how the agent will see it. */
export function VideoStatus({ files, isNative }: VideoStatusProps) {
  const videos = files.filter(({ isVideo }) => isVideo);
  if (videos.length === 0) return null;
  const way = isNative ? '发送时将原视频交给 Gemini 理解' : '按需读取本地画面和语音，不上传原片';
  return (
    <ul className="mb-2 text-xs text-text-secondary">
      {videos.map(({ id, name, error }) => (
        <li key={id} className="flex min-w-0">
          <span className="min-w-0">
            <FileName name={name} />
          </span>
          <span className="shrink-0 whitespace-pre">
            {' '}
            · {error ? `${error.replace(/。$/, '')}，请移除后重试` : way}
          </span>
        </li>
      ))}
    </ul>
  );
}
