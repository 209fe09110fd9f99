import { type KeyboardEvent, type MouseEvent, useEffect, useRef, useState } from 'react';
import { getErrorMessage } from '../agent/connection/agentErrors.ts';
import { classes } from '../shell/classes.ts';
import { defineMessages, useIntl } from '../shell/i18n.ts';
import { isEnter, isEscape } from '../shell/ui/keys.ts';
import { showErrorToast } from '../shell/toasts/toasts.ts';

const messages = defineMessages({
  enterText: { id: 'inlineEditText.enterText', defaultMessage: 'Enter text' },
  failedToSave: { id: 'inlineEditText.failedToSave', defaultMessage: 'Failed to save' },
  clickToEdit: { id: 'inlineEditText.clickToEdit', defaultMessage: 'Click to edit' },
  doubleClickToEdit: {
    id: 'inlineEditText.doubleClickToEdit',
    defaultMessage: 'Double-click to edit',
  },
});

/**
 * The first click of a double-click may open a screen, which then takes the focus for itself. The
 * field takes it back, unless the user has left by mouse, Tab or a shortcut.
 */
const OPENING_MS = 5_000;

function focusAll(field: HTMLInputElement | null): void {
  field?.focus();
  field?.select();
}

interface InlineEditTextProps {
  value: string;
  /** Gets the trimmed text. A failure is told to the user and leaves the old text. */
  onSave: (text: string) => Promise<void>;
  maxLength?: number;
  /** Stands for an empty text. */
  placeholder?: string;
  disabled?: boolean;
  allowEmpty?: boolean;
  /** What a click does when only a double-click edits. */
  onClick?: () => void;
  'aria-current'?: 'page' | undefined;
  className?: string;
  inputClassName?: string;
}

/** A text that a click turns into a field, or a double-click when the click has another meaning. */
export function InlineEditText({
  value,
  onSave,
  maxLength = 200,
  placeholder,
  disabled = false,
  allowEmpty = false,
  onClick,
  'aria-current': current,
  className,
  inputClassName,
}: InlineEditTextProps) {
  const { formatMessage } = useIntl();
  const [draft, setDraft] = useState<string | null>(null);
  const [isSaving, setSaving] = useState(false);
  const endedByKey = useRef(false);
  const startedAt = useRef(0);
  const leftByUser = useRef(false);
  const emptyText = placeholder ?? formatMessage(messages.enterText);

  const isEditing = draft !== null;
  useEffect(() => {
    if (!isEditing) return undefined;
    const leave = ({ target }: Event) => {
      if (target !== document.activeElement) leftByUser.current = true;
    };
    leftByUser.current = false;
    document.addEventListener('pointerdown', leave, true);
    return () => document.removeEventListener('pointerdown', leave, true);
  }, [isEditing]);

  const save = async () => {
    const text = draft?.trim();
    if (isSaving || text === undefined) return;
    if (text !== value && (text || allowEmpty)) {
      setSaving(true);
      try {
        await onSave(text);
      } catch (error) {
        console.error('Failed to save the text:', error);
        showErrorToast({ msg: getErrorMessage(error, formatMessage(messages.failedToSave)) });
      }
      setSaving(false);
    }
    setDraft(null);
  };

  if (draft !== null) {
    return (
      <input
        ref={focusAll}
        value={draft}
        maxLength={maxLength}
        placeholder={emptyText}
        aria-label={value || emptyText}
        disabled={isSaving}
        className={inputClassName}
        onChange={(event) => setDraft(event.target.value)}
        onBlur={({ currentTarget, timeStamp }) => {
          const isOpening = timeStamp - startedAt.current < OPENING_MS;
          if (isOpening && !leftByUser.current) currentTarget.focus();
          else void save();
        }}
        onKeyDown={(event: KeyboardEvent) => {
          const isShortcut = event.ctrlKey || event.metaKey || event.altKey;
          if (event.key === 'Tab' || isShortcut) leftByUser.current = true;
          endedByKey.current = isEnter(event) || isEscape(event);
          if (!endedByKey.current) return;
          // The Enter would also press the button that takes the place of the field.
          event.preventDefault();
          if (isEnter(event)) void save();
          else setDraft(null);
        }}
      />
    );
  }
  const edit = ({ timeStamp }: MouseEvent) => {
    if (disabled) return;
    startedAt.current = timeStamp;
    setDraft(value);
  };
  const hint = formatMessage(onClick ? messages.doubleClickToEdit : messages.clickToEdit);
  return (
    <button
      ref={(button) => {
        if (endedByKey.current) button?.focus();
        endedByKey.current = false;
      }}
      type="button"
      aria-current={current}
      title={disabled ? value : `${value}\n${hint}`.trim()}
      className={classes(className, !value && 'text-text-tertiary')}
      onClick={onClick ?? edit}
      onDoubleClick={onClick && edit}
    >
      {value || emptyText}
    </button>
  );
}
