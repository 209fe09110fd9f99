import { type RefObject, useEffect, useRef, useState } from 'react';
import { TextQuote } from 'lucide-react';
import { defineMessages, useIntl } from '../shell/i18n.ts';
import { readSelectedText } from '../shell/files/selectedText.ts';
import { Button } from '../shell/ui/Button.tsx';

const quoteMessages = defineMessages({
  add: { id: 'baseChat.addToMessage', defaultMessage: 'Add to message' },
});

const GAP_PX = 8;
const BUTTON_HEIGHT_PX = 24;

interface Selected {
  readonly text: string;
  readonly x: number;
  readonly y: number;
}

/** The place is told from the origin on, which scrolls with the text. */
function readSelection(column: Element | null, origin: Element | null): Selected | undefined {
  const selection = getSelection();
  const text = selection?.toString().trim();
  if (!selection || !text || !column?.contains(selection.anchorNode)) return undefined;
  const { left, width, top } = selection.getRangeAt(0).getBoundingClientRect();
  const start = origin?.getBoundingClientRect() ?? { x: 0, y: 0 };
  // A long selection may begin above what is in sight.
  const edge = column.closest('[data-search-scroll-area]')?.getBoundingClientRect().top ?? 0;
  const y = Math.max(top - GAP_PX, edge + GAP_PX + BUTTON_HEIGHT_PX);
  return { text, x: left + width / 2 - start.x, y: y - start.y };
}

interface QuoteButtonProps {
  /** Only text selected in here can be quoted. */
  column: RefObject<Element | null>;
  quote: (text: string) => void;
}

/** Floats over selected text and takes it into the next message. */
export function QuoteButton({ column, quote }: QuoteButtonProps) {
  const { formatMessage } = useIntl();
  const origin = useRef<HTMLDivElement>(null);
  const [selected, setSelected] = useState<Selected>();
  useEffect(() => {
    // A click clears the selection only after this event.
    const look = () => setTimeout(() => setSelected(readSelection(column.current, origin.current)));
    window.addEventListener('mouseup', look);
    return () => window.removeEventListener('mouseup', look);
  }, [column]);
  return (
    <div ref={origin} className="absolute top-0 left-0 z-20">
      {selected && (
        <Button
          size="xs"
          className="absolute -translate-x-1/2 -translate-y-full shadow-lg"
          style={{ left: selected.x, top: selected.y }}
          onMouseDown={(event) => {
            // The selection must still be there.
            event.preventDefault();
            // This reads names whole. At each selection it would be slow in a long conversation.
            quote(readSelectedText().trim() || selected.text);
            getSelection()?.removeAllRanges();
            setSelected(undefined);
          }}
        >
          <TextQuote aria-hidden />
          {formatMessage(quoteMessages.add)}
        </Button>
      )}
    </div>
  );
}
