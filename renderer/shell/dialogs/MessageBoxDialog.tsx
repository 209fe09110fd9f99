/*
 * Draws one queued question as a dialog and turns what the user does into an answer passed to the
 * request's `finish`. The typed text and the tick are local state, read from the request only at
 * mount, so another request needs a fresh mount; the key in `FirstRequestHost` provides it.
 * `finish` takes the request out of the queue, which removes this dialog and lets the next one
 * appear.
 */
import { Info, Pencil, ShieldAlert, Smartphone, Trash2, TriangleAlert } from 'lucide-react';
import { type FormEvent, useEffect, useId, useRef, useState } from 'react';
import { isComposing } from '../ui/keys.ts';
import { messageBoxes, type QueuedMessageBox } from './messageBox.ts';
import { Button } from '../ui/Button.tsx';
import { Checkbox } from '../ui/Checkbox.tsx';
import { Dialog, DialogContent, DialogDescription, DialogTitle } from '../ui/Dialog.tsx';
import { Input } from '../ui/Input.tsx';

const messageBoxIcons = { phone: Smartphone, shield: ShieldAlert, trash: Trash2, edit: Pencil };
const toneIcons = { default: Info, warning: TriangleAlert, danger: ShieldAlert };

/**
 * `finish` shortens the queue before the dialog unmounts, so an empty queue means that no other
 * box is about to take the focus. An opener that has left the document meanwhile is skipped.
 */
function returnFocus(opener: HTMLElement | undefined): void {
  if (messageBoxes.get().length === 0 && opener?.isConnected) opener.focus();
}

/** Draws one question above everything else in the window. */
export function MessageBoxDialog({ request }: { request: QueuedMessageBox }) {
  const { actions, cancelIndex, primaryIndex, input, tone, opener, finish } = request;
  const Icon = request.icon ? messageBoxIcons[request.icon] : toneIcons[tone];
  const [text, setText] = useState(input?.initialValue ?? '');
  const [checked, setChecked] = useState(request.checkboxChecked ?? false);
  const firstFocus = useRef<HTMLElement>(null);
  const inputId = useId();

  // The effect does nothing but clean up, so the focus goes back when the dialog unmounts.
  // `finalFocus` is off below, which leaves this as the one place that returns it.
  useEffect(() => () => returnFocus(opener), [opener]);

  const choose = (index: number) => {
    // `value` is there only for the primary action, which is how `showInputDialog` tells a cancel
    // (undefined) from a text.
    const withValue = input && index === primaryIndex ? { value: text.trim() } : {};
    finish({ response: index, checkboxChecked: checked, ...withValue });
  };
  const submit = (event: FormEvent) => {
    event.preventDefault();
    // Blank text gives no answer and the box stays open. Without an input the buttons answer
    // through `onClick`, so a submit has nothing to do.
    if (input && text.trim()) choose(primaryIndex);
  };
  // Holds indexes, not labels, so the answer still points into the caller's `actions` after
  // reordering. Three actions with `primaryIndex` 0 give [1, 2] here and are drawn as 1, 2, 0.
  const others = actions.map((_, index) => index).filter((index) => index !== primaryIndex);

  return (
    <Dialog
      open
      disablePointerDismissal
      onOpenChange={(_, { event }) => {
        // Escape during composition belongs to the input method. Returning is enough to stay open,
        // because `open` is fixed and only `finish` takes the box away.
        if (event instanceof KeyboardEvent && isComposing(event)) return;
        finish({ response: cancelIndex, checkboxChecked: checked });
      }}
    >
      <DialogContent
        className="ov-prompt z-[12001] gap-0 pb-4 sm:max-w-[440px]"
        overlayClassName="z-[12000]"
        data-tone={tone}
        data-message-box
        initialFocus={firstFocus}
        finalFocus={false}
      >
        <form className="ov-prompt-body" onSubmit={submit}>
          <div className="ov-prompt-icon">
            <Icon size={21} strokeWidth={1.9} aria-hidden />
          </div>
          <DialogTitle className="ov-prompt-title">{request.title}</DialogTitle>
          <DialogDescription className={request.message ? 'ov-prompt-message' : 'sr-only'}>
            {request.message || request.title}
          </DialogDescription>
          {request.detail && <div className="ov-prompt-detail">{request.detail}</div>}
          {input && (
            <div className="mt-4 grid gap-1">
              <label htmlFor={inputId} className="text-sm">
                {input.label}
              </label>
              <Input
                id={inputId}
                ref={(element) => {
                  firstFocus.current = element;
                }}
                value={text}
                onChange={(event) => setText(event.target.value)}
                onFocus={(event) => event.target.select()}
                onKeyDown={(event) => {
                  // The Enter that accepts a composed word would otherwise submit the form with
                  // it.
                  if (event.key === 'Enter' && isComposing(event)) event.preventDefault();
                }}
              />
            </div>
          )}
          {request.checkboxLabel && (
            <Checkbox
              className="mt-4"
              checked={checked}
              onChange={(event) => setChecked(event.target.checked)}
            >
              {request.checkboxLabel}
            </Checkbox>
          )}
          <div className="ov-prompt-actions">
            {[...others, primaryIndex].map((index) => (
              <Button
                key={index}
                ref={(element) => {
                  // With an input the field takes the first focus, so the buttons must not
                  // overwrite the ref.
                  if (!input && index === request.focusIndex) firstFocus.current = element;
                }}
                variant={index === primaryIndex ? 'default' : 'outline'}
                className={index === primaryIndex ? 'ov-prompt-primary' : undefined}
                type={input && index === primaryIndex ? 'submit' : 'button'}
                disabled={Boolean(input) && index === primaryIndex && !text.trim()}
                onClick={input && index === primaryIndex ? undefined : () => choose(index)}
              >
                {actions[index]}
              </Button>
            ))}
          </div>
        </form>
      </DialogContent>
    </Dialog>
  );
}
