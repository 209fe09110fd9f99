import { Info } from 'lucide-react';
import { type KeyboardEvent, useEffect, useState } from 'react';
import { classes } from '../../shell/classes.ts';
import { isComposing } from '../../shell/ui/keys.ts';

interface NumberedChoice {
  readonly label: string;
  readonly hint?: string | undefined;
}

interface NumberedChoicesProps {
  label: string;
  choices: readonly NumberedChoice[];
  onChoose: (index: number, isByKey: boolean) => void;
  /** Draws the first choice as the filled button of the group. */
  isFirstFilled?: boolean;
  disabled?: boolean;
  /** The buttons follow others that had the focus, and take it unless it has gone elsewhere. */
  takesFocus?: boolean;
}

/**
 * A question may appear under the pointer of somebody who is clicking there, lured by a page of an
 * extension for one. So long nobody has read it.
 */
const UNREAD_MS = 400;

function useIsUnread(): boolean {
  const [isUnread, setUnread] = useState(true);
  useEffect(() => {
    const timer = setTimeout(() => setUnread(false), UNREAD_MS);
    return () => clearTimeout(timer);
  }, []);
  return isUnread;
}

/** The group gets the focus, none of its buttons: a key still held down must not press one. */
const takeFocus = (choices: HTMLFieldSetElement | null) => {
  if (document.activeElement === document.body) choices?.focus({ preventScroll: true });
};

/** Buttons that also answer to their numbers on the keyboard while the focus is among them. */
export function NumberedChoices({
  label,
  choices,
  onChoose,
  isFirstFilled = false,
  disabled = false,
  takesFocus = false,
}: NumberedChoicesProps) {
  const isUnread = useIsUnread();
  const handleKey = (event: KeyboardEvent) => {
    if (event.repeat || event.ctrlKey || event.altKey || event.metaKey) return;
    if (disabled || isComposing(event) || !/^[1-9]$/.test(event.key)) return;
    const index = Number(event.key) - 1;
    if (index >= choices.length) return;
    event.preventDefault();
    event.stopPropagation();
    onChoose(index, true);
  };
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- for its buttons
    <fieldset
      ref={takesFocus ? takeFocus : null}
      tabIndex={-1}
      aria-label={label}
      disabled={disabled}
      className="flex w-fit max-w-full min-w-0 flex-wrap gap-1.5 rounded-md"
      onKeyDown={handleKey}
    >
      {choices.map((choice, index) => {
        const isFilled = isFirstFilled && index === 0;
        return (
          <button
            key={`${index}:${choice.label}`}
            type="button"
            title={choice.hint}
            aria-disabled={isUnread}
            className={classes(
              'inline-flex min-h-8 max-w-full items-center gap-2 rounded-md border pr-2.5 pl-1.5 text-left text-sm transition-colors duration-[120ms] disabled:opacity-50',
              isFilled
                ? 'border-background-inverse bg-background-inverse text-text-inverse'
                : 'border-border-secondary bg-background-primary text-text-primary hover:border-border-tertiary',
            )}
            // The second click of a double click means no other question.
            onClick={({ detail }) => {
              if (detail === 0 || (detail === 1 && !isUnread)) onChoose(index, detail === 0);
            }}
          >
            <kbd
              className={classes(
                'grid size-5 shrink-0 place-items-center rounded-sm font-sans text-xs leading-none font-semibold',
                isFilled ? 'bg-text-inverse/18' : 'bg-background-tertiary text-text-secondary',
              )}
            >
              {index + 1}
            </kbd>
            <span className="min-w-0">{choice.label}</span>
            {choice.hint && <Info aria-hidden className="size-3.5 shrink-0 opacity-70" />}
          </button>
        );
      })}
    </fieldset>
  );
}
