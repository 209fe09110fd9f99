import { useRef } from 'react';
import { Button, type ButtonProps } from './Button.tsx';

interface FileButtonProps extends Omit<ButtonProps, 'onClick'> {
  /** The endings and media types that can be chosen. */
  accept: string;
  /** Names the chooser for assistive software and tests. */
  chooserLabel: string;
  onChoose: (file: File) => void;
}

/** A button by which the user chooses a file. */
export function FileButton({ accept, chooserLabel, onChoose, ...button }: FileButtonProps) {
  const chooser = useRef<HTMLInputElement>(null);
  return (
    <>
      <input
        ref={chooser}
        type="file"
        hidden
        aria-label={chooserLabel}
        accept={accept}
        onChange={({ target }) => {
          const file = target.files?.[0];
          // The same file can be chosen again.
          target.value = '';
          if (file) onChoose(file);
        }}
      />
      <Button onClick={() => chooser.current?.click()} {...button} />
    </>
  );
}
