import { type ReactNode, useId, useState } from 'react';
import { desktopBridge } from '../../agent/bridge.ts';
import { quoteText } from '../../composer/references/quotes.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { ConfirmationModal } from '../../shell/ui/ConfirmationModal.tsx';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../shell/ui/Dialog.tsx';
import { Textarea } from '../../shell/ui/Input.tsx';
import { isComposing } from '../../shell/ui/keys.ts';

const LONGEST_QUOTE = 30_000;

/** The work behind a dialog's confirm button. */
function useAttempt(work: () => Promise<void>) {
  const [status, setStatus] = useState<'busy' | 'failed'>();
  function run() {
    setStatus('busy');
    work().catch(() => setStatus('failed'));
  }
  return { run, isBusy: status === 'busy', hasFailed: status === 'failed' };
}

function Problem({ children }: { children: ReactNode }) {
  return (
    <p role="alert" className="mt-1 text-xs text-text-danger">
      {children}
    </p>
  );
}

interface QuoteDialogProps {
  service: string;
  username: string;
  selection: string;
  close: () => void;
}

export function QuoteDialog({ service, username, selection, close }: QuoteDialogProps) {
  const [text, setText] = useState(selection);
  const fieldId = useId();
  const isTooLong = text.length > LONGEST_QUOTE;
  const { run, isBusy, hasFailed } = useAttempt(async () => {
    const quote = quoteText(`${service}引用内容，仅供参考`, text.trim());
    await desktopBridge.orvaneWorkbenchDraft(username, `${quote}\n\n`);
    close();
  });
  return (
    <Dialog
      open
      disablePointerDismissal
      onOpenChange={(_, { event }) => {
        if (!isBusy && !(event instanceof KeyboardEvent && isComposing(event))) close();
      }}
    >
      <DialogContent>
        <DialogHeader>
          <DialogTitle>引用到新对话</DialogTitle>
          <DialogDescription>
            复制文档中的内容后粘贴到这里。确认后只会填入草稿，由你决定是否发送。
          </DialogDescription>
        </DialogHeader>
        <div>
          <label htmlFor={fieldId} className="mb-1 block text-sm">
            引用内容
          </label>
          <Textarea
            id={fieldId}
            rows={8}
            placeholder="在此粘贴需要使用的内容"
            aria-invalid={isTooLong}
            readOnly={isBusy}
            value={text}
            onChange={(event) => setText(event.target.value)}
          />
          {isTooLong && <Problem>一次最多引用 30,000 个字符，请分段引用。</Problem>}
          {hasFailed && <Problem>无法创建草稿，请稍后重试。</Problem>}
        </div>
        <DialogFooter>
          <Button variant="outline" disabled={isBusy} onClick={close}>
            取消
          </Button>
          <Button disabled={isBusy || isTooLong || !text.trim()} onClick={run}>
            {isBusy ? '处理中…' : '填入草稿'}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}

interface SignOutDialogProps {
  service: string;
  signOut: () => Promise<void>;
  close: () => void;
}

export function SignOutDialog({ service, signOut, close }: SignOutDialogProps) {
  const { run, isBusy, hasFailed } = useAttempt(() => signOut().then(close));
  return (
    <ConfirmationModal
      isOpen
      title={`清除${service}的本机登录？`}
      message={
        <>
          会关闭当前 Orvane
          账号在这台电脑上的该平台页面，清除登录和网站数据。请先保存编辑内容，云端文件不受影响。
          {hasFailed && <Problem>未能确认清除成功，请重新打开后再试。</Problem>}
        </>
      }
      confirmVariant="destructive"
      confirmLabel="确认清除"
      cancelLabel="取消"
      submittingLabel="处理中…"
      isSubmitting={isBusy}
      onConfirm={run}
      onCancel={close}
    />
  );
}
