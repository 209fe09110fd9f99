/*
 * Shows one cloud model's facts and lets its effort and context window be changed. `entry` holds
 * the settings as last read or saved, `choice` what the form shows, and the save button works on
 * the difference. Both are set together by `show`, after a read and after a save. Reads are
 * started by the counter `reading`, which a retry raises, and two refs guard against closing
 * during a save and against answers that come after the dialog has gone.
 */
import { type FormEvent, type ReactNode, useEffect, useRef, useState } from 'react';
import type { ModelHealth } from '../../../shared/cloudCatalogs.ts';
import { Button } from '../../shell/ui/Button.tsx';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '../../shell/ui/Dialog.tsx';
import { Field } from '../../shell/ui/Field.tsx';
import { Select } from '../../shell/ui/Select.tsx';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import { CloudModelFacts } from './CloudModelFacts.tsx';
import {
  type CloudModelSettings,
  effortLabel,
  listCloudModelSettings,
  normalizeCloudModelSettings,
  saveCloudModelSettings,
} from './cloudModelSettings.ts';
import { formatTokens } from './cloudModelTexts.ts';
import { modelDisplayName } from '../predefinedModels.ts';

/** Each preset takes the first of its efforts that the model offers. */
const effortPresets = [
  { name: '快速', efforts: ['low', 'minimal'] },
  { name: '均衡', efforts: ['medium'] },
  { name: '极致', efforts: ['max', 'xhigh', 'high'] },
];

/**
 * Anything thrown that is no Error, or an Error with an empty message, gives the fallback.
 */
const messageOf = (failure: unknown, fallback: string): string =>
  (failure instanceof Error && failure.message) || fallback;

interface CloudModelSettingsDialogProps {
  /** The cloud model's id. */
  model: string;
  /** The chat uses this model. */
  current: boolean;
  health?: ModelHealth | undefined;
  /**
   * Held back while a save is running, so the dialog cannot be dismissed before its outcome is
   * shown.
   */
  onClose: () => void;
  /** Gets all settings as they are after a save. */
  onSaved: (models: CloudModelSettings[]) => void;
  /** The settings are known already, so that nothing is read first. */
  initial?: CloudModelSettings;
  /** Decides where the focus goes when the dialog closes. */
  restoreFocus?: () => void;
}

export function CloudModelSettingsDialog({
  model,
  current,
  health,
  onClose,
  onSaved,
  initial,
  restoreFocus,
}: CloudModelSettingsDialogProps) {
  const [entry, setEntry] = useState(() => initial && normalizeCloudModelSettings(initial));
  // An empty effort and a context of 0 stand for the model's own default.
  const [choice, setChoice] = useState({
    effort: entry?.effort ?? '',
    context: entry?.context ?? 0,
  });
  const [loading, setLoading] = useState(!initial);
  const [error, setError] = useState('');
  const [status, setStatus] = useState('');
  // 0 means that nothing is to be read. Without `initial` it starts at 1, which makes the first
  // read, and each retry raises it by one.
  const [reading, setReading] = useState(initial ? 0 : 1);
  // A ref and not state, because a second submit or a close can come before the next render and
  // must see the new value at once.
  const saving = useRef(false);
  const isOpen = useRef(false);

  // Set in the effect and not only at the start, since React's strict mode runs the cleanup and
  // then the effect once more in development.
  useEffect(() => {
    isOpen.current = true;
    return () => {
      isOpen.current = false;
    };
  }, []);

  useEffect(() => {
    if (reading === 0) return undefined;
    // Belongs to this run alone. When the model or the counter changes, the cleanup turns it off,
    // and a late answer of the earlier read touches neither the settings nor the error nor the
    // spinner.
    let newest = true;
    listCloudModelSettings()
      .then(
        (models) => {
          // A model missing from the list is no failure: the entry becomes undefined, and the
          // dialog says that there is nothing to configure.
          if (newest) show(models.find(({ id }) => id === model));
        },
        (failure: unknown) => {
          if (newest) setError(messageOf(failure, '暂时无法读取模型设置。'));
        },
      )
      .finally(() => newest && setLoading(false));
    return () => {
      newest = false;
    };
  }, [model, reading]);

  // Sets both states from the same settings, so the form counts as unchanged afterwards.
  function show(settings: CloudModelSettings | undefined): void {
    setEntry(settings);
    setChoice({ effort: settings?.effort ?? '', context: settings?.context ?? 0 });
  }

  // The old error has to go as well, because it would stay above the spinner while the new read
  // runs.
  function retry(): void {
    setError('');
    setLoading(true);
    setReading((count) => count + 1);
  }

  // Does nothing without settings, during a read or during another save. A failure leaves `choice`
  // as it is, so the same values can be sent again.
  async function save(event: FormEvent): Promise<void> {
    event.preventDefault();
    if (!entry || saving.current || loading) return;
    saving.current = true;
    setLoading(true);
    setError('');
    setStatus('');
    try {
      const { models, selected } = await saveCloudModelSettings(
        model,
        choice.effort,
        choice.context,
      );
      // The parent can still remove the dialog during the save; then no state is set and `onSaved`
      // is not called.
      if (!isOpen.current) return;
      show(selected);
      onSaved(models);
      setStatus('已保存此模型的设置。');
    } catch (failure) {
      if (isOpen.current) setError(messageOf(failure, '保存失败，请重试。'));
    } finally {
      // Cleared after a failure too, or the dialog could neither be closed nor save again.
      saving.current = false;
      if (isOpen.current) setLoading(false);
    }
  }

  // Choosing the saved values again makes this false and disables the button.
  const isChanged =
    entry !== undefined && (entry.effort !== choice.effort || entry.context !== choice.context);
  // Rendered open throughout; it goes away when the parent stops rendering it in answer to
  // `onClose`.
  return (
    <Dialog open onOpenChange={(open) => !open && !saving.current && onClose()}>
      <DialogContent
        className="sm:max-w-[440px]"
        finalFocus={() => {
          // `restoreFocus` has placed the focus itself, so false tells the dialog not to move it
          // again. Without the callback, true leaves the dialog's own handling in place.
          restoreFocus?.();
          return !restoreFocus;
        }}
      >
        <DialogHeader>
          <DialogTitle>{modelDisplayName(model)}</DialogTitle>
          <DialogDescription>
            {current ? '当前对话模型 · Orvane Cloud' : 'Orvane Cloud · 模型详情与设置'}
          </DialogDescription>
        </DialogHeader>
        <CloudModelFacts health={health} preference={entry} />
        {error && (
          <p role="alert" className="text-sm text-text-danger">
            {error}
          </p>
        )}
        <output className="text-sm text-text-success empty:hidden">{status}</output>
        {entry ? (
          <form className="grid gap-4" onSubmit={(event) => void save(event)}>
            <SettingsFields
              entry={entry}
              disabled={loading}
              choice={choice}
              onChange={(change) => {
                // The message about the last save no longer fits once a value is changed.
                setStatus('');
                setChoice({ ...choice, ...change });
              }}
            />
            {(entry.efforts.length > 0 || entry.contexts.length > 0) && (
              <Button type="submit" className="justify-self-end" disabled={!isChanged || loading}>
                {loading && <Spinner />}
                {loading ? '正在保存…' : '保存模型设置'}
              </Button>
            )}
          </form>
        ) : (
          <WithoutSettings loading={loading} failed={error !== ''} onRetry={retry} />
        )}
      </DialogContent>
    </Dialog>
  );
}

interface WithoutSettingsProps {
  loading: boolean;
  failed: boolean;
  onRetry: () => void;
}

/**
 * Loading is checked first, so a retry shows the spinner. After that, no failure means that the
 * read succeeded but gave nothing for this model.
 */
function WithoutSettings({ loading, failed, onRetry }: WithoutSettingsProps) {
  if (loading) {
    return (
      <output className="flex items-center gap-2 text-sm text-text-secondary">
        <Spinner />
        正在读取模型设置…
      </output>
    );
  }
  if (!failed) {
    return (
      <p className="text-sm text-text-secondary">此模型当前没有可配置的思考强度或上下文窗口。</p>
    );
  }
  return (
    <Button variant="outline" className="justify-self-start" onClick={onRetry}>
      重试模型设置
    </Button>
  );
}

interface SettingsFieldsProps {
  entry: CloudModelSettings;
  disabled: boolean;
  choice: { effort: string; context: number };
  /**
   * Carries just the value that changed; the dialog merges it into the choice, so the other one is
   * kept.
   */
  onChange: (change: { effort?: string; context?: number }) => void;
}

function SettingsFields({ entry, disabled, choice, onChange }: SettingsFieldsProps) {
  // The preset's order decides and not the model's: with low, high and xhigh on offer, 快速 takes
  // low, 极致 takes xhigh before high, and 均衡 is left out because medium is missing.
  const presets = effortPresets.flatMap(({ name, efforts }) => {
    const effort = efforts.find((candidate) => entry.efforts.includes(candidate));
    return effort ? [{ name, effort }] : [];
  });
  // The select works with texts, so a context of 200000 becomes "200000" and is turned back on a
  // change. The default is 0 on one side and an empty text on the other, and `Number('')` gives 0
  // again.
  return (
    <>
      {presets.length > 0 && (
        <fieldset aria-label="思考强度预设" className="grid gap-1">
          <span className="text-sm">强度预设</span>
          <div className="flex gap-2">
            {presets.map(({ name, effort }) => (
              <button
                key={name}
                type="button"
                aria-pressed={choice.effort === effort}
                disabled={disabled}
                className="grid flex-1 rounded-md border border-border-secondary px-3 py-1.5 text-left text-sm hover:bg-background-secondary disabled:opacity-50 aria-pressed:border-ring-primary aria-pressed:bg-background-tertiary"
                onClick={() => onChange({ effort })}
              >
                {name}
                <span className="text-xs text-text-secondary">{effortLabel(effort)}强度</span>
              </button>
            ))}
          </div>
        </fieldset>
      )}
      <SettingSelect
        label="思考强度"
        disabled={disabled}
        value={choice.effort}
        options={entry.efforts.map((effort) => ({ value: effort, label: effortLabel(effort) }))}
        onChange={(effort) => onChange({ effort })}
        without="此模型不支持切换思考强度。"
      />
      <SettingSelect
        label="上下文窗口"
        disabled={disabled}
        value={choice.context ? String(choice.context) : ''}
        options={entry.contexts.map((tokens) => ({
          value: String(tokens),
          label: formatTokens(tokens),
        }))}
        onChange={(tokens) => onChange({ context: Number(tokens) })}
        without="此模型不支持切换上下文窗口。"
      />
    </>
  );
}

interface SettingSelectProps {
  label: string;
  disabled: boolean;
  /** Empty for the model's own default. */
  value: string;
  /**
   * Without the default, which `SettingSelect` puts in front itself.
   */
  options: readonly { value: string; label: string }[];
  onChange: (value: string) => void;
  /** Stands in place of the select when there is nothing to choose. */
  without: ReactNode;
}

function SettingSelect(props: SettingSelectProps) {
  const { label, disabled, value, options, onChange, without } = props;
  // Tested before the default is added; otherwise the select would appear with the default as its
  // one entry.
  if (options.length === 0) return <p className="text-sm text-text-secondary">{without}</p>;
  return (
    <Field label={label}>
      <Select
        aria-label={label}
        disabled={disabled}
        value={value}
        options={[{ value: '', label: '模型默认' }, ...options]}
        onValueChange={onChange}
      />
    </Field>
  );
}
