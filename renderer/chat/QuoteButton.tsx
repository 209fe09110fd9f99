import { type RefObject, useEffect, useState } from 'react';
import { createPortal } from 'react-dom';
import { TextQuote } from 'lucide-react';
import { defineMessages, useIntl } from '../shell/i18n.ts';
import { Button } from '../shell/ui/Button.tsx';

const quoteMessages = defineMessages({
  add: { id: 'baseChat.addToMessage', defaultMessage: 'Add to message' },
});

const GAP_PX = 8;

interface Selected {
  readonly text: string;
  readonly x: number;
  readonly y: number;
}

function readSelection(column: Element | null): Selected | undefined {
  const selection = getSelection();
  const text = selection?.toString().trim();
  if (!selection || !text || !column?.contains(selection.anchorNode)) return undefined;
  const { left, width, top } = selection.getRangeAt(0).getBoundingClientRect();
  return { text, x: left + width / 2, y: top - GAP_PX };
}

interface QuoteButtonProps {
  /** Only text selected in here can be quoted. */
  column: RefObject<Element | null>;
  quote: (text: string) => void;
}

/** Floats over selected text and takes it into the next message. */
export function QuoteButton({ column, quote }: QuoteButtonProps) {
  const { formatMessage } = useIntl();
  const [selected, setSelected] = useState<Selected>();
  useEffect(() => {
    // A click clears the selection only after this event.
    const look = () => setTimeout(() => setSelected(readSelection(column.current)));
    window.addEventListener('mouseup', look);
    return () => window.removeEventListener('mouseup', look);
  }, [column]);
  if (!selected) return null;
  return createPortal(
    <Button
      size="xs"
      className="fixed z-50 -translate-x-1/2 -translate-y-full shadow-lg"
      style={{ left: selected.x, top: selected.y }}
      onMouseDown={(event) => {
        // The selection must still be there.
        event.preventDefault();
        quote(selected.text);
        getSelection()?.removeAllRanges();
        setSelected(undefined);
      }}
    >
      <TextQuote aria-hidden />
      {formatMessage(quoteMessages.add)}
    </Button>,
    document.body,
  );
}
