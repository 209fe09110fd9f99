/*
 * Lets the user choose a file, sends it through uploadMatrixAsset and shows how far it has got.
 * The upload runs inside the workspace's perform, and the uploader reports each part to
 * setProgress, which feeds the button's text, the bar and a line for screen readers. While the
 * workspace is busy, files can be neither swapped nor removed. Success clears the choice;
 * otherwise it stays for another try.
 */
import { Upload, X } from 'lucide-react';
import { useState } from 'react';
import { Button } from '../../../shell/ui/Button.tsx';
import { FileButton } from '../../../shell/ui/FileButton.tsx';
import { IconButton } from '../../../shell/ui/IconButton.tsx';
import { ProgressBar } from '../../../shell/ui/ProgressBar.tsx';
import { useMatrixWorkspace } from '../matrixWorkspace.ts';
import { uploadMatrixAsset, type UploadProgress } from './uploadMatrixAsset.ts';

/**
 * part is the one now being sent, not the number already done. The bar therefore stands at part -
 * 0.5: the second of 4 parts gives 1.5, the middle of that part.
 */
const progressText = ({ isCover, part, parts }: UploadProgress): string =>
  `${isCover ? '封面' : '素材'}上传中 ${part} / ${parts}`;

/** Adds a picture, or a video with its cover, to the root of the library. */
export function UploadCard() {
  const { provider, perform, busy, refresh } = useMatrixWorkspace();
  const [file, setFile] = useState<File>();
  const [cover, setCover] = useState<File>();
  const [progress, setProgress] = useState<UploadProgress>();

  // A cover belongs to the video chosen before it, so each new choice drops it. Called without a
  // file, this clears both.
  function choose(chosen?: File): void {
    setFile(chosen);
    setCover(undefined);
  }

  async function upload(chosen: File): Promise<void> {
    const hasUploaded = await perform(async () => {
      // The cover goes first, because its key has to be known when the video's upload is finished.
      // If the cover fails, the error ends this callback and the video is not sent. Without a
      // cover, coverKey stays undefined.
      const coverKey =
        cover && (await uploadMatrixAsset(cover, provider, setProgress, { cover: true }));
      await uploadMatrixAsset(chosen, provider, setProgress, { coverKey });
    }, '上传登记完成，请在对应类型的上传素材中查看。');
    // Stands before the check, so the progress also goes away when the upload was not successful.
    setProgress(undefined);
    if (!hasUploaded) return;
    choose();
    void refresh();
  }

  return (
    <section className="grid grid-cols-1 gap-2 rounded-lg border px-4 py-3">
      <h4 className="font-semibold">上传到根目录</h4>
      <FileChoice
        label="图片或视频 · 最大 500 MiB"
        accept="image/*,video/*"
        file={file}
        disabled={busy}
        onChoose={choose}
      />
      {file?.type.startsWith('video/') && (
        <FileChoice
          label="可选封面"
          accept="image/*"
          file={cover}
          disabled={busy}
          onChoose={setCover}
        />
      )}
      <div className="flex items-center gap-3">
        <Button
          size="sm"
          className="min-w-28 tabular-nums"
          disabled={busy || !file}
          onClick={() => file && void upload(file)}
        >
          {progress ? progressText(progress) : '上传素材'}
        </Button>
        {progress && (
          <ProgressBar aria-label="上传进度" max={progress.parts} value={progress.part - 0.5} />
        )}
      </div>
      <output className="sr-only">{progress && progressText(progress)}</output>
    </section>
  );
}

interface FileChoiceProps {
  label: string;
  accept: string;
  file: File | undefined;
  disabled: boolean;
  /**
   * Called without a file when the user removes the chosen one.
   */
  onChoose: (file?: File) => void;
}

function FileChoice({ label, accept, file, disabled, onChoose }: FileChoiceProps) {
  return (
    <div>
      <p className="text-xs text-text-secondary">{label}</p>
      <div className="flex h-8 items-center gap-2">
        <FileButton
          size="xs"
          variant="outline"
          accept={accept}
          chooserLabel={label}
          disabled={disabled}
          onChoose={onChoose}
        >
          <Upload aria-hidden />
          选择文件
        </FileButton>
        {file ? (
          <>
            <span className="min-w-0 truncate" title={file.name}>
              {file.name}
            </span>
            <span className="shrink-0 text-xs text-text-tertiary tabular-nums">
              {(file.size / 1024 / 1024).toFixed(1)} MiB
            </span>
            <IconButton
              label="移除文件"
              size="sm"
              className="-ml-1"
              disabled={disabled}
              onClick={() => onChoose()}
            >
              <X aria-hidden />
            </IconButton>
          </>
        ) : (
          <span className="text-text-tertiary">未选择</span>
        )}
      </div>
    </div>
  );
}
