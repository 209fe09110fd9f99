import { useRef } from 'react';
import { Button, type ButtonProps } from './Button.tsx';

interface FileButtonProps extends Omit<ButtonProps, 'onClick'> {
  /** The endings and media types that can be chosen; without it any file. */
  accept?: string;
  multiple?: boolean;
  /** Names the chooser for assistive software and tests. */
  chooserLabel: string;
  /** Called for each file. */
  onChoose: (file: File) => void;
}

export function FileButton({
  accept,
  multiple = false,
  chooserLabel,
  onChoose,
  ...button
}: FileButtonProps) {
  const chooser = useRef<HTMLInputElement>(null);
  return (
    <>
      <input
        ref={chooser}
        type="file"
        hidden
        aria-label={chooserLabel}
        accept={accept}
        multiple={multiple}
        onChange={({ target }) => {
          const files = [...(target.files ?? [])];
          // The same file can be chosen again.
          target.value = '';
          files.forEach(onChoose);
        }}
      />
      <Button onClick={() => chooser.current?.click()} {...button} />
    </>
  );
}
