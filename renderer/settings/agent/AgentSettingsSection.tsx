/*
 * Lists the operations of the agent as rows of one card, each with the switch, number fields and
 * key field that its entry in `agentOperations` asks for. The config comes in at the top and goes
 * down as props, whereas rows and number fields save their own keys through `useSaveConfig`. Until
 * the config is ready the rows are already drawn, but their controls are disabled.
 */
import { classes } from '../../shell/classes.ts';
import { useIntl } from '../../shell/i18n.ts';
import { Field } from '../../shell/ui/Field.tsx';
import { Input } from '../../shell/ui/Input.tsx';
import { SettingRow, SettingsCard } from '../../shell/ui/SettingRow.tsx';
import { Switch } from '../../shell/ui/Switch.tsx';
import { NotUsedNote, ReadFailure } from '../agentConfig/ConfigNotes.tsx';
import { useAgentConfig, useSaveConfig } from '../agentConfig/useAgentConfig.tsx';
import { useEdited } from '../agentConfig/useEdited.ts';
import { settingsAgentLoopMessages as texts } from './agentLoopMessages.ts';
import {
  type AgentOperation,
  agentOperations,
  type NumberSetting,
  numberText,
  numberValue,
} from './agentLoopSettings.ts';
import { ApiKeyField } from './ApiKeyField.tsx';

export function AgentSettingsSection() {
  const { formatMessage } = useIntl();
  const { config, isReady, failure, retry } = useAgentConfig();
  return (
    <SettingsCard title={formatMessage(texts.title)} description={formatMessage(texts.heading)}>
      <ReadFailure failure={failure} retry={retry} />
      {agentOperations.map((operation) => (
        <AgentOperationRow key={operation.title.id} {...{ operation, config, isReady }} />
      ))}
    </SettingsCard>
  );
}

interface AgentOperationRowProps {
  operation: AgentOperation;
  config: Readonly<Record<string, unknown>>;
  isReady: boolean;
}

function AgentOperationRow({ operation, config, isReady }: AgentOperationRowProps) {
  const { formatMessage } = useIntl();
  const save = useSaveConfig();
  const { flag, numbers, apiKey, isUnused } = operation;
  const stored = flag && config[flag.key];
  // A stored value that is not a boolean counts as missing: the text "false" with a fallback of
  // true reads as on. An operation without a flag is on, so that its fields wait for nothing but
  // the config.
  const isOn = useEdited(typeof stored === 'boolean' ? stored : (flag?.fallback ?? true));
  // This holds for the number and key fields. The switch looks at `isReady` alone, or an operation
  // that is off could not be turned on again.
  const disabled = !isReady || !isOn.value;
  const title = formatMessage(operation.title);
  return (
    <SettingRow
      label={title}
      description={
        <>
          {formatMessage(operation.description)}
          {isUnused && <NotUsedNote />}
        </>
      }
      control={({ 'aria-describedby': descriptionId }) => (
        <>
          {numbers && (
            <div className={classes('grid justify-items-end gap-2', flag && 'mr-2')}>
              {numbers.map((setting) => (
                <AgentNumberField
                  key={setting.key}
                  setting={setting}
                  stored={config[setting.key]}
                  disabled={disabled}
                />
              ))}
            </div>
          )}
          {flag && (
            <Switch
              aria-label={formatMessage(texts.enable, { operation: title })}
              aria-describedby={descriptionId}
              checked={isOn.value}
              disabled={!isReady}
              onCheckedChange={(checked) => isOn.showWhile(checked, save(flag.key, checked))}
            />
          )}
        </>
      )}
    >
      {apiKey && <ApiKeyField secretKey={apiKey} disabled={disabled} />}
    </SettingRow>
  );
}

interface AgentNumberFieldProps {
  setting: NumberSetting;
  stored: unknown;
  disabled: boolean;
}

function AgentNumberField({ setting, stored, disabled }: AgentNumberFieldProps) {
  const { formatMessage } = useIntl();
  const save = useSaveConfig();
  const text = useEdited(numberText(setting, stored));
  const commit = () => {
    // Passing through an untouched field writes nothing, so a fallback on display does not become
    // a stored value.
    if (!text.isEdited) return;
    const value = numberValue(setting, text.value);
    // The saved value is turned back into text, so the field shows what was stored, which may
    // differ from what was typed.
    text.showWhile(numberText(setting, value), save(setting.key, value));
  };
  // The limits guide the browser's own controls but do not stop a typed number beyond them, which
  // reaches `numberValue` as it stands. Text that is no number arrives as an empty string. Escape
  // in the settings view blurs the field and so commits too.
  return (
    <Field label={formatMessage(setting.label)} className="flex items-center gap-2">
      <Input
        type="number"
        className="h-8 w-28 text-sm tabular-nums"
        min={setting.min}
        max={setting.max}
        step={setting.step ?? 1}
        placeholder={setting.fallback === '' ? formatMessage(texts.auto) : undefined}
        disabled={disabled}
        value={text.value}
        onChange={({ target }) => text.edit(target.value)}
        onBlur={commit}
        onKeyDown={({ key }) => key === 'Enter' && commit()}
      />
    </Field>
  );
}
