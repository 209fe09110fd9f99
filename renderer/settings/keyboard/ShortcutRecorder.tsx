/*
 * Records a new combination for one shortcut, in the place of its settings row. It opens with the
 * focus on the box and already recording; the first press that is more than modifiers ends the
 * recording. Save then hands the accelerator to the parent, while Escape or Cancel gives up. A
 * conflict is only shown as a warning here, and saving remains possible.
 */
import { TriangleAlert } from 'lucide-react';
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import type { KeyboardShortcuts } from '../../../shared/settings.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { classes } from '../../shell/classes.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { isEscape } from '../../shell/ui/keys.ts';
import { SettingRow } from '../../shell/ui/SettingRow.tsx';
import { shortcutDescriptions, shortcutLabels } from './shortcutMessages.ts';
import { acceleratorOf, findConflict, formatAccelerator, type ShortcutId } from './shortcuts.ts';

const messages = defineMessages({
  press: { id: 'shortcutRecorder.pressShortcut', defaultMessage: 'Press shortcut...' },
  click: { id: 'shortcutRecorder.clickToRecord', defaultMessage: 'Click to record...' },
  save: { id: 'shortcutRecorder.save', defaultMessage: 'Save' },
  cancel: { id: 'shortcutRecorder.cancel', defaultMessage: 'Cancel' },
  conflict: {
    id: 'shortcutRecorder.conflictWarning',
    defaultMessage:
      'This shortcut is already used by {label}. Saving will reassign it to this action.',
  },
});

interface ShortcutRecorderProps {
  id: ShortcutId;
  shortcuts: KeyboardShortcuts;
  /**
   * Gets a non-empty accelerator, because Save is disabled without one.
   */
  onSave: (accelerator: string) => void;
  onCancel: () => void;
}

export function ShortcutRecorder({ id, shortcuts, onSave, onCancel }: ShortcutRecorderProps) {
  const { formatMessage } = useIntl();
  const box = useRef<HTMLButtonElement>(null);
  // Starts with the present shortcut, so if the box loses the focus before any key is pressed, the
  // old combination is shown again. A disabled shortcut starts empty.
  const [accelerator, setAccelerator] = useState(shortcuts[id] ?? '');
  const [isRecording, setRecording] = useState(true);
  // Worked out at each render, so the warning follows the recorded combination and goes away when
  // it is cleared.
  const conflict = findConflict(shortcuts, id, accelerator);
  // Runs once after mounting. Key presses reach the recorder only while the box has the focus.
  useEffect(() => box.current?.focus(), []);

  // Takes every key, Tab and Escape included, so that these can be recorded too. The default
  // action is stopped before the press is judged, so repeats and lone modifiers have no effect
  // either.
  const record = (event: KeyboardEvent) => {
    event.preventDefault();
    event.stopPropagation();
    // The Enter that opened the recorder may still be down.
    const pressed = !event.repeat && acceleratorOf(event);
    if (!pressed) return;
    setAccelerator(pressed);
    setRecording(false);
  };
  // Serves the box once recording is over, and the other two buttons. Keys other than Escape keep
  // their usual effect, so Tab moves on and Enter on the box starts a new recording.
  const cancelOnEscape = (event: KeyboardEvent) => {
    if (!isEscape(event)) return;
    event.preventDefault();
    onCancel();
  };
  // Clearing the accelerator also disables Save until another combination is pressed.
  const recordAnew = () => {
    setAccelerator('');
    setRecording(true);
  };
  // Seen only while not recording; the prompt to click appears when nothing is recorded.
  const shown = accelerator
    ? formatAccelerator(accelerator, desktopBridge.platform)
    : formatMessage(messages.click);

  return (
    <SettingRow
      label={formatMessage(shortcutLabels[id])}
      description={formatMessage(shortcutDescriptions[id])}
      control={
        <>
          <Button
            ref={box}
            variant="outline"
            size="sm"
            aria-live="polite"
            className={classes(
              'min-w-40',
              !isRecording && 'font-mono',
              isRecording && 'border-ring-primary text-text-secondary',
              conflict && 'border-border-warning text-text-warning',
            )}
            onKeyDown={isRecording ? record : cancelOnEscape}
            // A recorded space would press the button when it is let go.
            onKeyUp={(event) => event.preventDefault()}
            onBlur={() => setRecording(false)}
            onClick={recordAnew}
          >
            {isRecording ? formatMessage(messages.press) : shown}
          </Button>
          <Button
            size="sm"
            disabled={!accelerator}
            onKeyDown={cancelOnEscape}
            onClick={() => onSave(accelerator)}
          >
            {formatMessage(messages.save)}
          </Button>
          <Button variant="ghost" size="sm" onKeyDown={cancelOnEscape} onClick={onCancel}>
            {formatMessage(messages.cancel)}
          </Button>
        </>
      }
    >
      {conflict && (
        <p role="alert" className="flex items-center justify-end gap-1.5 text-xs text-text-warning">
          <TriangleAlert className="size-3.5 shrink-0" aria-hidden />
          {formatMessage(messages.conflict, { label: formatMessage(shortcutLabels[conflict]) })}
        </p>
      )}
    </SettingRow>
  );
}
