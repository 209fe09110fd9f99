/*
 * Asks the desktop bridge for a screenshot on mounting and passes the picture to the host as a PNG
 * file, then closes. A null result closes without a file, and a rejected call opens the dialog
 * with advice.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import { desktopBridge } from '../../agent/bridge.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { DialogFrame } from '../../shell/ui/DialogFrame.tsx';
import { DialogFooter } from '../../shell/ui/Dialog.tsx';

interface ScreenshotCaptureProps {
  onFiles: (files: File[]) => void;
  onClose: () => void;
}

/** Has the user select a part of the screen as soon as it is drawn. It shows only a failure. */
export function ScreenshotCapture({ onFiles, onClose }: ScreenshotCaptureProps) {
  const [hasFailed, setFailed] = useState(false);
  // As an effect event it sees the latest callbacks, so the effect needs no dependencies and new
  // props do not start another capture.
  const finish = useEffectEvent((png: Uint8Array | null) => {
    if (png) {
      const name = `截图-${Date.now()}.png`;
      onFiles([new File([new Uint8Array(png)], name, { type: 'image/png' })]);
    }
    onClose();
  });
  useEffect(() => {
    // Cleared on unmounting, so a late result calls neither `onFiles` nor `onClose`.
    let isWanted = true;
    desktopBridge.composerScreenshot().then(
      (png) => isWanted && finish(png),
      () => isWanted && setFailed(true),
    );
    return () => {
      isWanted = false;
    };
  }, []);
  if (!hasFailed) return null;
  return (
    <DialogFrame
      title="截图未完成"
      description="请检查系统屏幕录制权限，或使用系统截图快捷键后粘贴到对话框。"
      className="sm:max-w-[400px]"
      onClose={onClose}
    >
      <DialogFooter>
        <Button size="sm" onClick={onClose}>
          知道了
        </Button>
      </DialogFooter>
    </DialogFrame>
  );
}
