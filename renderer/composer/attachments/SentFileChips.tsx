import { useState } from 'react';
import type { FileSectionPayload } from '../../team/messageSections.ts';
import { Dialog, DialogContent, DialogTitle } from '../../shell/ui/Dialog.tsx';
import { FileName } from '../../shell/files/FileName.tsx';
import { FileTypeGlyph } from './FileTypeGlyph.tsx';

type SentFile = Pick<FileSectionPayload, 'name' | 'text'>;

/** The files that a message carried; each opens the very text that the agent received. */
export function SentFileChips({ files }: { files: readonly SentFile[] }) {
  return (
    <ul className="flex flex-wrap gap-1.5">
      {files.map((file, index) => (
        <li key={index} className="flex max-w-full min-w-0">
          <SentFileChip file={file} />
        </li>
      ))}
    </ul>
  );
}

function SentFileChip({ file: { name, text } }: { file: SentFile }) {
  const [isOpen, setOpen] = useState(false);
  const isPathOnly = text === undefined;
  return (
    <>
      <button
        type="button"
        aria-label={name}
        title={isPathOnly ? `${name} · 仅引用本机文件，需由工具读取` : `查看已发送的正文 · ${name}`}
        disabled={isPathOnly}
        onClick={() => setOpen(true)}
        className="inline-flex h-[26px] max-w-[220px] min-w-0 items-center gap-1.5 rounded-md bg-background-primary pr-2 pl-1.5 text-xs not-disabled:hover:bg-background-secondary disabled:cursor-default"
      >
        <FileTypeGlyph name={name} />
        <FileName name={name} />
      </button>
      <Dialog open={isOpen} onOpenChange={setOpen}>
        <DialogContent className="sm:max-w-2xl">
          <DialogTitle className="text-base break-all">{name}</DialogTitle>
          <pre
            // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- to scroll by keyboard
            tabIndex={0}
            className="max-h-[65vh] overflow-auto rounded-md border bg-background-secondary p-3 font-sans text-sm whitespace-pre-wrap"
          >
            {text}
          </pre>
        </DialogContent>
      </Dialog>
    </>
  );
}
