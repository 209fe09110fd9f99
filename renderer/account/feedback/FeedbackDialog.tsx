/*
 * Draws the feedback form until it is submitted, and then the number it was given. What is written
 * lives in the form from `openFeedback`, outside the components, so it outlasts the dialog. The
 * parts read the form's store and call its methods, and the store's changes draw them again. While
 * `progress` is a number, the fields are disabled and the dialog is busy; `submittedAs` then puts
 * the confirmation in place of the editor.
 */
import { CircleCheck, Copy, Image, Paperclip, Video, X } from 'lucide-react';
import { type RefObject, useEffect, useRef, useState } from 'react';
import { appConfig } from '../../agent/bridge.ts';
import { useStore } from '../../lib/store.ts';
import { filesFromClipboard } from '../../shell/files/attachmentFiles.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import { Textarea } from '../../shell/ui/Input.tsx';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import { DialogFrame } from '../../shell/ui/DialogFrame.tsx';
import { copyText } from '../copyText.ts';
import {
  attachmentTypes,
  type FeedbackForm,
  formatAttachmentSize,
  MOST_ATTACHMENTS,
  MOST_CHARACTERS,
  openFeedback,
  UPLOADED,
} from './feedbackForm.ts';

/** `account` is empty while nobody is signed in. */
export function FeedbackDialog({ account, onClose }: { account: string; onClose: () => void }) {
  // React calls the function for the first drawing only, so the dialog keeps this form even if the
  // account changes while it is open.
  const [form] = useState(openFeedback);
  const { progress, submittedAs } = useStore(form.state);
  const textBox = useRef<HTMLTextAreaElement>(null);
  // The cleanup on closing: it stops an upload that still runs, but the text and the attachments
  // stay in the form.
  useEffect(() => form.stop, [form]);
  return (
    <DialogFrame
      title="意见反馈"
      description={
        submittedAs
          ? '感谢你帮助我们改进 Orvane。'
          : '反馈会随当前账号提交给 Orvane 团队。请先遮挡密码、密钥等敏感信息。'
      }
      busy={progress !== null}
      holdsInput
      initialFocus={textBox}
      onClose={onClose}
    >
      {submittedAs ? (
        <Submitted number={submittedAs} onClose={onClose} />
      ) : (
        <Editor form={form} account={account} textBox={textBox} />
      )}
    </DialogFrame>
  );
}

function Submitted({ number, onClose }: { number: string; onClose: () => void }) {
  const done = useRef<HTMLButtonElement>(null);
  // The button that sent the form is gone by now, so the focus moves to the one that closes the
  // dialog.
  useEffect(() => done.current?.focus(), []);
  return (
    <>
      <output className="grid justify-items-center gap-2 py-6 text-md">
        <CircleCheck className="size-8 text-text-success" strokeWidth={1.5} aria-hidden />
        已提交反馈 · 编号 #{number}
      </output>
      <Button ref={done} className="self-end" onClick={onClose}>
        完成
      </Button>
    </>
  );
}

interface EditorProps {
  form: FeedbackForm;
  account: string;
  /**
   * Belongs to the dialog, which gives it the first focus; the editor only attaches it.
   */
  textBox: RefObject<HTMLTextAreaElement | null>;
}

function Editor({ form, account, textBox }: EditorProps) {
  const { text, progress, error } = useStore(form.state);
  const isSending = progress !== null;
  // A failure goes before the hint to sign in. With neither, this is `false` and no alert is
  // drawn.
  const alert = error || (!account && '请先登录后提交反馈。');
  return (
    <>
      <fieldset disabled={isSending} className="grid min-w-0 gap-1">
        <Textarea
          ref={textBox}
          aria-label="反馈内容"
          rows={5}
          maxLength={MOST_CHARACTERS}
          placeholder="遇到了什么问题？也欢迎告诉我们你的建议。"
          className="resize-none"
          value={text}
          onChange={({ target }) => form.setText(target.value)}
          onPaste={(event) => {
            const files = filesFromClipboard(event.clipboardData);
            // Without files the browser pastes as usual, so text still gets into the box.
            if (files.length === 0) return;
            // Once files are taken as attachments, the browser must not paste the same content as
            // well.
            event.preventDefault();
            form.addFiles(files);
          }}
        />
        <p className="text-right text-xs text-text-tertiary tabular-nums">
          {text.length} / {MOST_CHARACTERS}
        </p>
        <Attachments form={form} />
      </fieldset>
      {alert && (
        <p role="alert" className="text-text-danger">
          {alert}
        </p>
      )}
      <div className="flex items-center gap-2">
        <CustomerService />
        <Button
          className="ml-auto min-w-32 tabular-nums"
          disabled={!account || isSending || !text.trim()}
          onClick={() => void form.submit(account)}
        >
          {isSending && <Spinner />}
          {submitLabel(progress)}
        </Button>
      </div>
    </>
  );
}

/**
 * Percentages run from 0 to 98. At 99 all chunks are sent and only the final answer is awaited, so
 * feedback without attachments, which starts at 99, goes straight to the last label.
 */
function submitLabel(progress: number | null): string {
  if (progress === null) return '提交反馈';
  return progress < UPLOADED ? `上传中 ${progress}%` : '正在提交…';
}

function Attachments({ form }: { form: FeedbackForm }) {
  const attachments = useStore(form.state, (state) => state.attachments);
  // The file input is hidden, and the button opens it by a click from code.
  const picker = useRef<HTMLInputElement>(null);
  return (
    <>
      <div className="flex items-center gap-3">
        <Button
          variant="outline"
          size="sm"
          disabled={attachments.length >= MOST_ATTACHMENTS}
          onClick={() => picker.current?.click()}
        >
          <Paperclip aria-hidden />
          上传截图或视频
        </Button>
        <p className="text-xs text-text-tertiary">支持粘贴截图 · 最多 4 个 · 合计 50 MB</p>
      </div>
      <input
        ref={picker}
        hidden
        multiple
        type="file"
        aria-label="选择截图或视频"
        accept={attachmentTypes.join(',')}
        onChange={({ target }) => {
          // The files are copied into an array before the input is emptied. A missing list becomes
          // an empty one, which `addFiles` ignores.
          form.addFiles([...(target.files ?? [])]);
          // The same file can be chosen again.
          target.value = '';
        }}
      />
      <ul className="mt-1 min-w-0 space-y-1 empty:hidden">
        {attachments.map((file, index) => (
          <AttachmentRow key={index} file={file} onRemove={() => form.remove(index)} />
        ))}
      </ul>
    </>
  );
}

function AttachmentRow({ file, onRemove }: { file: File; onRemove: () => void }) {
  // The form accepts only images and videos, so whatever is not a video is an image.
  const Icon = file.type.startsWith('video/') ? Video : Image;
  return (
    <li className="flex h-8 items-center gap-2 rounded-md bg-background-secondary pr-1 pl-3">
      <Icon className="size-4 shrink-0 text-text-secondary" strokeWidth={1.75} aria-hidden />
      <span className="flex-1 truncate" title={file.name}>
        {file.name}
      </span>
      <span className="shrink-0 text-xs text-text-tertiary tabular-nums">
        {formatAttachmentSize(file)}
      </span>
      <IconButton size="sm" label={`移除 ${file.name}`} onClick={onRemove}>
        <X aria-hidden />
      </IconButton>
    </li>
  );
}

function CustomerService() {
  const id = appConfig.get('customerServiceId');
  // Without a configured id there is nothing to copy, so the button is left out.
  if (!id) return null;
  return (
    <Button
      variant="ghost"
      size="sm"
      className="-ml-3"
      onClick={() => void copyText(id, '客服微信已复制', '请手动复制客服微信')}
    >
      客服微信 {id}
      <Copy className="size-3.5" aria-hidden />
    </Button>
  );
}
