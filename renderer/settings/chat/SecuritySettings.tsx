/*
 * Shows the prompt injection settings: a main switch and, once the config is ready and the switch
 * is on, a threshold and two classifiers. Values come from the agent config and are saved by key,
 * but an override from window.appConfig can fix the main switch and the command classifier's
 * switch. A classifier with models in the app's mapping needs no address from the user; one
 * without any shows ClassifierEndpointFields.
 */
import {
  classifierModels,
  DEFAULT_DETECTION_THRESHOLD,
  readOverride,
} from '../../../shared/injectionDetection.ts';
import { useConfig } from '../../shell/config/ConfigContext.tsx';
import { useIntl } from '../../shell/i18n.ts';
import { Input } from '../../shell/ui/Input.tsx';
import { Select } from '../../shell/ui/Select.tsx';
import { SettingRow, SettingsCard, SwitchRow } from '../../shell/ui/SettingRow.tsx';
import { Switch } from '../../shell/ui/Switch.tsx';
import { ReadFailure } from '../agentConfig/ConfigNotes.tsx';
import { useAgentConfig, useSaveConfig } from '../agentConfig/useAgentConfig.tsx';
import { useEdited } from '../agentConfig/useEdited.ts';
import { ClassifierEndpointFields } from './ClassifierEndpointFields.tsx';
import { securityMessages as texts } from './securityMessages.ts';

/**
 * Serves both as the input's min and as the lower bound in commit, because typed text can go below
 * min.
 */
const LEAST_THRESHOLD = 0.01;

const modelsOf = (type: 'prompt' | 'command') =>
  classifierModels(window.appConfig?.get('SECURITY_ML_MODEL_MAPPING'), type);

/** The agent's defences against instructions that hide in what it reads. */
export function SecuritySettings() {
  const { formatMessage } = useIntl();
  const { config, isReady, failure, retry } = useAgentConfig();
  const save = useSaveConfig();
  // Undefined means that no override is set. Any other result locks the switch and adds the
  // notice.
  const override = readOverride(window.appConfig?.get('SECURITY_PROMPT_ENABLED_OVERRIDE'));
  // Uses ?? so that an override of false still wins over a stored true. Without an override, only
  // the boolean true counts as on; a stored string 'true' does not.
  const isOn = override ?? config['SECURITY_PROMPT_ENABLED'] === true;
  const title = formatMessage(texts.enablePromptInjection);
  return (
    <SettingsCard
      title={title}
      description={
        <>
          {formatMessage(texts.promptInjectionDescription)}
          {override !== undefined && <Notice text={formatMessage(texts.overrideNotice)} />}
        </>
      }
      action={
        <Switch
          aria-label={title}
          checked={isOn}
          disabled={!isReady || override !== undefined}
          onCheckedChange={(value) => void save('SECURITY_PROMPT_ENABLED', value)}
        />
      }
    >
      {isReady
        ? isOn && (
            <>
              <ThresholdRow />
              <CommandClassifier />
              <PromptClassifier />
            </>
          )
        : failure !== undefined && <ReadFailure failure={failure} retry={retry} />}
    </SettingsCard>
  );
}

function Notice({ text }: { text: string }) {
  return <span className="block text-text-warning">{text}</span>;
}

function ThresholdRow() {
  const { formatMessage } = useIntl();
  const stored = useConfig().config['SECURITY_PROMPT_THRESHOLD'];
  const save = useSaveConfig();
  // A stored value that is not a number is shown as the default threshold, which is not written to
  // the config.
  const text = useEdited(String(typeof stored === 'number' ? stored : DEFAULT_DETECTION_THRESHOLD));
  const commit = () => {
    const value = Number(text.value);
    // The range test is negated so that NaN is refused as well, since it fails both comparisons.
    // 'abc' gives NaN, an empty field gives 0 and '1.2' is above 1, so all three are discarded;
    // '0.80' passes and is saved as the number 0.8.
    if (!text.isEdited || !(value >= LEAST_THRESHOLD && value <= 1)) text.discard();
    else text.showWhile(text.value, save('SECURITY_PROMPT_THRESHOLD', value));
  };
  return (
    <SettingRow
      label={formatMessage(texts.detectionThreshold)}
      description={formatMessage(texts.thresholdDescription)}
      control={(labelling) => (
        <Input
          {...labelling}
          type="number"
          className="h-8 w-28 text-sm tabular-nums"
          min={LEAST_THRESHOLD}
          max={1}
          step={0.01}
          placeholder="0.80"
          value={text.value}
          onChange={({ target }) => text.edit(target.value)}
          onBlur={commit}
          onKeyDown={({ key }) => key === 'Enter' && commit()}
        />
      )}
    />
  );
}

function CommandClassifier() {
  const { formatMessage } = useIntl();
  const { config } = useConfig();
  const save = useSaveConfig();
  // This override is separate from the main one. If it is true, a second notice about the network
  // is added; if it is false, only the override notice appears.
  const override = readOverride(
    window.appConfig?.get('SECURITY_COMMAND_CLASSIFIER_ENABLED_OVERRIDE'),
  );
  // Follows the same precedence as the main switch: the override first, then a strict true in the
  // config.
  const isOn = override ?? config['SECURITY_COMMAND_CLASSIFIER_ENABLED'] === true;
  return (
    <SwitchRow
      label={formatMessage(texts.enableCommandInjection)}
      description={
        <>
          {formatMessage(texts.commandInjectionDescription)}
          {override !== undefined && <Notice text={formatMessage(texts.overrideNotice)} />}
          {override && <Notice text={formatMessage(texts.networkNotice)} />}
        </>
      }
      checked={isOn}
      disabled={override !== undefined}
      onChange={(value) => void save('SECURITY_COMMAND_CLASSIFIER_ENABLED', value)}
    >
      {isOn &&
        (modelsOf('command').length > 0 ? (
          <p className="text-xs text-text-success">
            ✓ {formatMessage(texts.commandClassifierActive)}
          </p>
        ) : (
          <ClassifierEndpointFields classifier="command" />
        ))}
    </SwitchRow>
  );
}

function PromptClassifier() {
  const { formatMessage } = useIntl();
  const { config } = useConfig();
  const save = useSaveConfig();
  // Unlike the two switches above, this one has no override, so the config alone decides.
  const isOn = config['SECURITY_PROMPT_CLASSIFIER_ENABLED'] === true;
  // The model name is both the stored value and the visible label.
  const models = modelsOf('prompt').map(({ name }) => ({ value: name, label: name }));
  const stored = config['SECURITY_PROMPT_CLASSIFIER_MODEL'];
  // An empty stored string falls through the || to the first model, as a missing one does. With
  // models 'a' and 'b' and '' stored, 'a' is chosen; with no models the result is ''.
  const chosen = (typeof stored === 'string' && stored) || (models[0]?.value ?? '');
  const choose = (model: string) => save('SECURITY_PROMPT_CLASSIFIER_MODEL', model);
  const toggle = async (value: boolean) => {
    // The model is written only after the switch itself was saved, so a failed save doesn't change
    // the stored model. Switching off leaves the model as it is.
    const isSaved = await save('SECURITY_PROMPT_CLASSIFIER_ENABLED', value);
    // Stores the model that the select shows, so that a default the user never picked is also in
    // the config. Without mapped models it stores '', which clears a name left from before.
    if (isSaved && value) await choose(models.length > 0 ? chosen : '');
  };
  return (
    <>
      <SwitchRow
        label={formatMessage(texts.enablePromptInjectionMl)}
        description={formatMessage(texts.promptInjectionMlDescription)}
        checked={isOn}
        onChange={(value) => void toggle(value)}
      >
        {isOn && models.length === 0 && <ClassifierEndpointFields classifier="prompt" />}
      </SwitchRow>
      {isOn && models.length > 0 && (
        <SettingRow
          label={formatMessage(texts.detectionModel)}
          description={formatMessage(texts.detectionModelDescription)}
          control={
            <Select
              aria-label={formatMessage(texts.detectionModel)}
              className="h-8 w-56 text-sm"
              options={models}
              value={chosen}
              onValueChange={(model) => void choose(model)}
            />
          }
        />
      )}
    </>
  );
}
