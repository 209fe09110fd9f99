/*
 * Shows the keyboard shortcuts in one card per category, followed by a card that resets them all.
 * useShortcuts supplies the shortcuts and the functions that change them; the section itself only
 * remembers which row is being edited. Change replaces a row by a ShortcutRecorder, and a
 * successful save or a cancel brings the row back with the focus on its Change button.
 */
import { useState } from 'react';
import { desktopBridge } from '../../agent/bridge.ts';
import { useIntl } from '../../shell/i18n.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { SettingRow, SettingsCard } from '../../shell/ui/SettingRow.tsx';
import { Switch } from '../../shell/ui/Switch.tsx';
import { Notice } from '../Notice.tsx';
import {
  categoryDescriptions,
  categoryTitles,
  keyboardMessages as messages,
  shortcutDescriptions,
  shortcutLabels,
} from './shortcutMessages.ts';
import { ShortcutRecorder } from './ShortcutRecorder.tsx';
import { formatAccelerator, shortcutCategories, type ShortcutId } from './shortcuts.ts';
import { useShortcuts } from './useShortcuts.ts';

/**
 * Defined outside the component so that it stays the same function: React calls a ref function
 * again when it changes, and the button would then grab the focus at each render. React may also
 * call it with null when the button goes away.
 */
const takeFocus = (button: HTMLElement | null) => button?.focus();

interface ShortcutRowProps {
  id: ShortcutId;
  /**
   * Null while the shortcut is disabled; the row then says so and its switch is off.
   */
  accelerator: string | null;
  /** The row comes back in the place of its recorder, which had the focus. */
  wasEdited: boolean;
  onEdit: () => void;
  onToggle: (isOn: boolean) => void;
}

/**
 * The Change buttons all have the same name, so each is described by the label of its row to tell
 * them apart for screen readers.
 */
function ShortcutRow({ id, accelerator, wasEdited, onEdit, onToggle }: ShortcutRowProps) {
  const { formatMessage } = useIntl();
  return (
    <SettingRow
      label={formatMessage(shortcutLabels[id])}
      description={formatMessage(shortcutDescriptions[id])}
      control={(labelling) => (
        <>
          {accelerator ? (
            <kbd className="rounded-sm bg-background-secondary px-2 py-0.5 font-mono text-xs">
              {formatAccelerator(accelerator, desktopBridge.platform)}
            </kbd>
          ) : (
            <span className="px-2 text-xs text-text-tertiary">
              {formatMessage(messages.disabled)}
            </span>
          )}
          <Button
            ref={wasEdited ? takeFocus : undefined}
            variant="outline"
            size="sm"
            className="mr-2"
            aria-describedby={labelling['aria-labelledby']}
            onClick={onEdit}
          >
            {formatMessage(messages.change)}
          </Button>
          <Switch {...labelling} checked={Boolean(accelerator)} onCheckedChange={onToggle} />
        </>
      )}
    />
  );
}

export function KeyboardShortcutsSection() {
  const { formatMessage } = useIntl();
  const { shortcuts, isRestartDue, dismissRestart, record, toggle, reset } = useShortcuts();
  // Undefined until the first edit. Afterwards the id stays with isOver set, which tells the
  // returning row to take the focus. There is one value for the whole section, so opening another
  // row closes the recorder that was open.
  const [editing, setEditing] = useState<{ id: ShortcutId; isOver: boolean }>();
  // Hooks have to stay above this early return, or their number would change once the shortcuts
  // arrive.
  if (!shortcuts)
    return (
      <output className="text-sm text-text-secondary">{formatMessage(messages.loading)}</output>
    );

  // A plain function and not a component: a component defined here would be a new type at each
  // render, and its rows would lose their state.
  const row = (id: ShortcutId) => {
    const finish = () => setEditing({ id, isOver: true });
    // The recorder closes only if record reports a save, so declining a reassignment leaves it
    // open with the combination. Row and recorder share a key but differ in type, so React mounts
    // each afresh and the recorder starts without old state.
    return editing?.id === id && !editing.isOver ? (
      <ShortcutRecorder
        key={id}
        id={id}
        shortcuts={shortcuts}
        onSave={(accelerator) =>
          void record(id, accelerator).then((isSaved) => isSaved && finish())
        }
        onCancel={finish}
      />
    ) : (
      <ShortcutRow
        key={id}
        id={id}
        accelerator={shortcuts[id]}
        wasEdited={editing?.id === id}
        onEdit={() => setEditing({ id, isOver: false })}
        onToggle={(isOn) => void toggle(id, isOn)}
      />
    );
  };

  return (
    <>
      {isRestartDue && (
        <Notice
          title={formatMessage(messages.restartRequired)}
          action={
            <Button variant="outline" size="xs" onClick={dismissRestart}>
              {formatMessage(messages.dismiss)}
            </Button>
          }
        >
          {formatMessage(messages.restartDescription)}
        </Notice>
      )}
      {shortcutCategories.map(({ category, ids }) => (
        <SettingsCard
          key={category}
          title={formatMessage(categoryTitles[category])}
          description={formatMessage(categoryDescriptions[category])}
        >
          {ids.map(row)}
        </SettingsCard>
      ))}
      <SettingsCard
        title={formatMessage(messages.resetToDefaultsHeading)}
        description={formatMessage(messages.resetToDefaultsDescription)}
        action={
          <Button variant="outline" size="sm" onClick={() => void reset()}>
            {formatMessage(messages.resetAllShortcuts)}
          </Button>
        }
      />
    </>
  );
}
