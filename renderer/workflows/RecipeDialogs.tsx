/*
 * Two dialogs that change one property of a saved recipe: its schedule or its slash command. Each
 * holds a draft in local state and passes it to a shared saving hook, which calls the owner's
 * onSave and then either closes the dialog or shows the reason for the failure. Removal takes the
 * same path with a special value, null for the schedule and an empty text for the command.
 */
import { useState } from 'react';
import type { SavedRecipe } from '../agent/recipes/savedRecipes.ts';
import { CronPicker } from '../schedules/cron/CronPicker.tsx';
import { useIntl } from '../shell/i18n.ts';
import { Button } from '../shell/ui/Button.tsx';
import { DialogFooter } from '../shell/ui/Dialog.tsx';
import { DialogFrame } from '../shell/ui/DialogFrame.tsx';
import { ErrorLine } from '../shell/ui/ErrorLine.tsx';
import { Input } from '../shell/ui/Input.tsx';
import { onEnter } from './form/TextField.tsx';
import { recipesMessages as texts } from './recipesMessages.ts';

interface RecipeDialogProps<Value> {
  saved: SavedRecipe;
  /** Answers why it failed; an empty text when the user has given it up. */
  onSave: (value: Value) => Promise<string | undefined>;
  /**
   * Called after a successful save as well as when the user cancels.
   */
  onClose: () => void;
}

/** The dialog closes when its value was saved, and else says why it was not. */
function useSaving<Value>({ onSave, onClose }: RecipeDialogProps<Value>) {
  const [isSaving, setSaving] = useState(false);
  const [error, setError] = useState('');
  const save = async (value: Value) => {
    // The buttons are disabled during a save, but Enter in the command field still gets here, so a
    // second save has to be stopped at this point.
    if (isSaving) return;
    setSaving(true);
    const failure = await onSave(value);
    // The comparison is with undefined because an empty text is also a failure: it keeps the
    // dialog open without a message. After a success isSaving stays true, so the buttons remain
    // disabled until the owner takes the dialog away.
    if (failure === undefined) return onClose();
    // An earlier message stays visible during a new attempt and is replaced here; an empty text
    // clears it.
    setError(failure);
    setSaving(false);
  };
  return { isSaving, save, error };
}

/** When a saved recipe runs by itself. Null ends that. */
export function RecipeScheduleDialog(props: RecipeDialogProps<string | null>) {
  const { saved, onClose } = props;
  const { formatMessage } = useIntl();
  // Turns null into undefined, so that a missing schedule has one form below.
  const stored = saved.schedule_cron ?? undefined;
  // Gives Save a value even if the picker reports no change. The picker itself is not told of this
  // default: without a stored schedule it gets undefined.
  const [cron, setCron] = useState(stored ?? '0 0 14 * * *');
  // Holds until the picker reports otherwise. It blocks Save but not the removal, which does not
  // use the draft.
  const [isValid, setValid] = useState(true);
  const { isSaving, save, error } = useSaving(props);
  return (
    <DialogFrame
      title={formatMessage(texts.scheduleDialogTitle, { action: stored ? '编辑' : '添加' })}
      description={saved.recipe.title}
      busy={isSaving}
      holdsInput
      onClose={onClose}
    >
      <CronPicker
        schedule={stored === undefined ? undefined : { cron: stored }}
        onChange={setCron}
        isValid={setValid}
      />
      <ErrorLine text={error} />
      <DialogFooter>
        {stored && (
          <Button
            variant="ghost"
            className="sm:mr-auto sm:-ml-4"
            disabled={isSaving}
            onClick={() => void save(null)}
          >
            {formatMessage(texts.removeSchedule)}
          </Button>
        )}
        <Button variant="outline" disabled={isSaving} onClick={onClose}>
          {formatMessage(texts.cancel)}
        </Button>
        <Button disabled={!isValid || isSaving} onClick={() => void save(cron)}>
          {formatMessage(texts.save)}
        </Button>
      </DialogFooter>
    </DialogFrame>
  );
}

/** The command that runs a saved recipe in any chat. An empty one takes it away. */
export function SlashCommandDialog(props: RecipeDialogProps<string>) {
  const { saved, onClose } = props;
  const { formatMessage } = useIntl();
  // The draft is kept as typed, without trimming. The slash is drawn beside the field and is not
  // part of the value: for /daily the draft is "daily".
  const [command, setCommand] = useState(saved.slash_command ?? '');
  // Saving an emptied field, by button or Enter, sends the same empty text as the remove button,
  // so it takes the command away too.
  const { isSaving, save, error } = useSaving(props);
  // The remove button depends on the saved command, not the draft, so it does not come and go
  // while the user types. The hint's paragraph stays in place with a minimum height when the draft
  // is empty, which keeps the dialog from jumping at the first letter.
  return (
    <DialogFrame
      title={formatMessage(texts.slashCommandTitle)}
      description={formatMessage(texts.slashCommandDescription)}
      busy={isSaving}
      holdsInput
      onClose={onClose}
    >
      <div className="grid gap-1">
        <div className="flex items-center gap-2">
          <span className="font-mono text-md text-text-secondary">/</span>
          <Input
            aria-label={formatMessage(texts.slashCommandTitle)}
            placeholder={formatMessage(texts.slashCommandPlaceholder)}
            spellCheck={false}
            value={command}
            onChange={({ target }) => setCommand(target.value)}
            onKeyDown={onEnter(() => void save(command))}
          />
        </div>
        <p className="min-h-4.5 text-xs wrap-anywhere text-text-tertiary">
          {command && formatMessage(texts.slashCommandUsageHint, { command })}
        </p>
      </div>
      <ErrorLine text={error} />
      <DialogFooter>
        {saved.slash_command && (
          <Button
            variant="ghost"
            className="sm:mr-auto sm:-ml-4"
            disabled={isSaving}
            onClick={() => void save('')}
          >
            {formatMessage(texts.remove)}
          </Button>
        )}
        <Button variant="outline" disabled={isSaving} onClick={onClose}>
          {formatMessage(texts.cancel)}
        </Button>
        <Button disabled={isSaving} onClick={() => void save(command)}>
          {formatMessage(texts.save)}
        </Button>
      </DialogFooter>
    </DialogFrame>
  );
}
