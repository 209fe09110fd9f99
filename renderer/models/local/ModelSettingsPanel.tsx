/*
 * Draws the form for a model's settings from tables of rows and sends each edit to the save
 * function of useModelSettings. The tables name message keys and limits; the panel translates them
 * and pairs each row with the value stored under the same key. An edit is merged into the settings
 * of the current render, and the complete object is saved. The chat template part also keeps local
 * drafts, since the saved settings hold one kind of template at a time.
 */
import { dequal } from 'dequal/lite';
import { type ReactNode, useState } from 'react';
import {
  defaultLocalModelSettings,
  freshSampling,
  type LocalChatTemplate,
  type LocalSampling,
} from '../../../shared/localModelSettings.ts';
import type { LocalModelSettings } from '../../agent/records/localModels.ts';
import { useIntl } from '../../shell/i18n.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { ErrorLine } from '../../shell/ui/ErrorLine.tsx';
import { inferenceMessages } from './localModelMessages.ts';
import { panelMessages as texts } from './panelMessages.ts';
import {
  NumberSettingField,
  SelectSettingField,
  TextAreaSettingField,
  ToggleSettingField,
} from './settingFields.tsx';
import { USUAL_TEMPLATE, useModelSettings } from './useModelSettings.ts';

/**
 * Ties the row tables to the messages that exist, so a mistyped label fails to compile.
 */
type Text = keyof typeof texts;

/**
 * Label, description and placeholder are message keys, not finished text; words() in the panel
 * translates them and passes the other properties on to the field unchanged.
 */
interface NumberRow {
  label: Text;
  description?: Text;
  min?: number;
  max?: number;
  step?: number;
  placeholder?: Text;
  allowNull?: boolean;
}

/**
 * Spread into the rows whose value is a share between 0 and 1.
 */
const unit = { min: 0, max: 1, step: 0.01 };
/**
 * Used by both Temperature and MirostatV2. The panel puts the strategy's name into the React key,
 * so the seed field is mounted anew when the strategy changes.
 */
const seed: NumberRow = { label: 'seed', min: 0, placeholder: 'random', allowNull: true };

/**
 * The mapped type demands an entry for each strategy, hence the empty one for Greedy, which draws
 * no fields. The inner keys are plain strings to the compiler, yet the panel reads and writes the
 * sampling object with them, so they must match its property names exactly.
 */
const samplingRows: { [Type in LocalSampling['type']]: Record<string, NumberRow> } = {
  Greedy: {},
  Temperature: {
    temperature: { label: 'temperature', min: 0, max: 2, step: 0.05 },
    topK: { label: 'topK', min: 0 },
    topP: { label: 'topP', ...unit },
    minP: { label: 'minP', ...unit },
    seed,
  },
  MirostatV2: {
    tau: { label: 'tauTargetEntropy', min: 0, step: 0.1 },
    eta: { label: 'etaLearningRate', ...unit },
    seed,
  },
};

/**
 * Keeps the settings whose type can hold a number: for number | null the test "number extends"
 * succeeds, for a boolean it gives never and the key drops out. The -? stops optional settings
 * from adding undefined to the resulting union.
 */
type NumberKey = {
  [Key in keyof LocalModelSettings]-?: number extends LocalModelSettings[Key] ? Key : never;
}[keyof LocalModelSettings];
/**
 * Partial, because a group lists just some of the numeric settings; a key that is not numeric is
 * still refused.
 */
type NumberRows = Partial<Record<NumberKey, NumberRow>>;

/**
 * The order of the keys here is the order of the fields on the screen, as the panel walks the
 * table with Object.entries.
 */
const generation: NumberRows = {
  contextSize: {
    label: 'contextSize',
    description: 'contextSizeDescription',
    min: 0,
    allowNull: true,
  },
  maxOutputTokens: {
    label: 'maxOutputTokens',
    description: 'maxOutputTokensDescription',
    min: 1,
    placeholder: 'noLimit',
    allowNull: true,
  },
};
/**
 * Unlike the rows of the other two groups, these do not allow null: a penalty is switched off by a
 * number, as its description tells.
 */
const repetition: NumberRows = {
  repeatPenalty: {
    label: 'repeatPenalty',
    description: 'repeatPenaltyDescription',
    min: 0,
    step: 0.05,
  },
  repeatLastN: { label: 'repeatWindow', description: 'repeatWindowDescription', min: 0 },
  frequencyPenalty: {
    label: 'frequencyPenalty',
    description: 'frequencyPenaltyDescription',
    min: 0,
    max: 2,
    step: 0.05,
  },
  presencePenalty: {
    label: 'presencePenalty',
    description: 'presencePenaltyDescription',
    min: 0,
    max: 2,
    step: 0.05,
  },
};
/**
 * Within this module the name hides the browser's global performance object, so performance.now()
 * cannot be called here.
 */
const performance: NumberRows = {
  nBatch: { label: 'batchSize', description: 'batchSizeDescription', min: 1, allowNull: true },
  nGpuLayers: {
    label: 'gpuLayers',
    description: 'gpuLayersDescription',
    min: 0,
    placeholder: 'all',
    allowNull: true,
  },
  nThreads: { label: 'threads', description: 'threadsDescription', min: 1, allowNull: true },
};

/**
 * The title serves twice: as the visible heading and as the name that assistive technology reads
 * for the section.
 */
function Group({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className="mt-4" aria-label={title}>
      <h3 className="pb-1.5 font-semibold">{title}</h3>
      {children}
    </section>
  );
}

/** The form for one model on this computer. Each change is saved at once. */
export function ModelSettingsPanel({ modelId }: { modelId: string }) {
  // All hooks of the panel must stay above the early returns below, since React needs the same
  // hooks in the same order on each render.
  const { formatMessage } = useIntl();
  const state = useModelSettings(modelId);
  const { settings, isLoading, isSaving, failure, save } = state;
  const text = (key: Text) => formatMessage(texts[key]);

  // Loading is tested first, so that absent settings after it mean that there is nothing to edit,
  // and the failure is shown with a button to try again.
  if (isLoading) return <p className="text-text-secondary">{text('loadingSettings')}</p>;
  if (!settings) {
    return (
      <div className="grid justify-items-start gap-3">
        <ErrorLine text={failure} />
        <Button size="sm" variant="outline" onClick={state.reload}>
          {formatMessage(inferenceMessages.retry)}
        </Button>
      </div>
    );
  }

  // The merge is shallow: a nested object replaces the old one whole. A sampling field therefore
  // spreads the current sampling first; passing just { topK: 40 } as sampling would drop its type
  // and the other values.
  const change = (values: Partial<LocalModelSettings>) => save({ ...settings, ...values });
  // A row without a placeholder gets the text for 'auto'; a row without a description keeps
  // undefined instead of looking up a message.
  const words = ({ label, description, placeholder = 'auto', ...rest }: NumberRow) => ({
    ...rest,
    label: text(label),
    description: description && text(description),
    placeholder: text(placeholder),
  });
  // Object.entries widens the keys to string, so the cast restores what the NumberRows type has
  // already ensured.
  const numbers = (rows: NumberRows) =>
    Object.entries(rows).map(([key, row]) => (
      <NumberSettingField
        key={key}
        {...words(row)}
        value={settings[key as NumberKey]}
        onChange={(value) => change({ [key]: value })}
      />
    ));
  // Choosing another strategy replaces sampling with the entry of freshSampling for that type, so
  // numbers entered for the former strategy are not carried over.
  const { sampling, flashAttention } = settings;
  // Three states are folded into one select: null or undefined is 'auto', true is 'on' and false
  // is 'off'. The select's handler maps them back, with null for 'auto', so both places must
  // change together.
  const flash = flashAttention == null ? 'auto' : flashAttention ? 'on' : 'off';
  return (
    <div>
      <div className="flex min-h-7 items-center gap-3">
        <output className="flex-1 text-text-secondary">{isSaving && text('saving')}</output>
        <Button
          size="sm"
          variant="outline"
          title={text('resetToDefaults')}
          onClick={() => save(defaultLocalModelSettings)}
        >
          {text('reset')}
        </Button>
      </div>
      <ErrorLine text={failure} />
      <Group title={text('contextAndGeneration')}>{numbers(generation)}</Group>
      <Group title={text('samplingStrategy')}>
        <SelectSettingField
          label={text('samplingStrategy')}
          description={sampling.type === 'MirostatV2' ? text('mirostatUnsupported') : undefined}
          value={sampling.type}
          options={[
            { value: 'Greedy', label: text('greedy') },
            { value: 'Temperature', label: text('temperature') },
            { value: 'MirostatV2', label: 'Mirostat v2' },
          ]}
          onChange={(type) => change({ sampling: freshSampling[type] })}
        />
        {Object.entries(samplingRows[sampling.type]).map(([key, row]) => (
          <NumberSettingField
            key={`${sampling.type} ${key}`}
            {...words(row)}
            value={(sampling as unknown as Record<string, number | null>)[key]}
            onChange={(value) => change({ sampling: { ...sampling, [key]: value } })}
          />
        ))}
      </Group>
      <Group title={text('repetitionPenalty')}>{numbers(repetition)}</Group>
      <Group title={text('performance')}>
        {numbers(performance)}
        <ToggleSettingField
          label={text('lockModelInRam')}
          description={text('lockModelInRamDescription')}
          value={settings.useMlock}
          onChange={(useMlock) => change({ useMlock })}
        />
        <SelectSettingField
          label={text('flashAttention')}
          description={text('flashAttentionDescription')}
          value={flash}
          options={[
            { value: 'auto', label: text('auto') },
            { value: 'on', label: text('on') },
            { value: 'off', label: text('off') },
          ]}
          onChange={(value) => change({ flashAttention: value === 'auto' ? null : value === 'on' })}
        />
        <SelectSettingField
          label={text('toolCalling')}
          description={text('toolCallingDescription')}
          value={settings.toolCalling}
          options={[
            { value: 'auto', label: text('toolCallingAuto') },
            { value: 'force_native', label: text('toolCallingForceNative') },
            { value: 'force_emulated', label: text('toolCallingForceEmulated') },
          ]}
          onChange={(toolCalling) => change({ toolCalling })}
        />
        <ChatTemplateFields
          template={settings.chatTemplate}
          names={state.templates}
          onChange={(chatTemplate) => change({ chatTemplate })}
        />
      </Group>
    </div>
  );
}

/**
 * The template is the one in the current settings, and onChange goes straight to a save; drafts
 * stay inside the component.
 */
interface ChatTemplateFieldsProps {
  template: LocalChatTemplate;
  names: readonly string[];
  onChange: (template: LocalChatTemplate) => void;
}

/**
 * Keeps a draft for the built-in name and one for the inline text beside the saved template, so
 * that a change of kind can send back what was entered before.
 */
function ChatTemplateFields({ template, names, onChange }: ChatTemplateFieldsProps) {
  const { formatMessage } = useIntl();
  const [name, setName] = useState(USUAL_TEMPLATE);
  const [source, setSource] = useState('');
  // The template that the drafts were last matched to. It starts undefined, so the first render
  // always takes over the saved template.
  const [last, setLast] = useState<LocalChatTemplate>();
  // What was entered for one kind is there again after a look at the others.
  if (!dequal(template, last)) {
    // State is set during rendering, and React then renders again at once. Without this line the
    // comparison would differ each time and the renders would never end. As dequal compares by
    // value, a new but equal object does not overwrite text that is still being typed.
    setLast(template);
    // Just the draft of the current kind is updated, which leaves the other one intact. An empty
    // name falls back to the usual template.
    if (template.type === 'builtin') setName(template.name || USUAL_TEMPLATE);
    if (template.type === 'custom_inline') setSource(template.template);
  }
  // A name that is not in the list, perhaps because the list is still empty, is put in front so
  // that the select has an option for its value. With the name 'llama3' and the list ['chatml'] it
  // offers 'llama3' and 'chatml'.
  const offered = names.includes(name) ? names : [name, ...names];

  // Sends the draft along with the kind. After 'llama3' was saved and Custom visited, a return to
  // Built-in saves { type: 'builtin', name: 'llama3' } again; the embedded kind has nothing to
  // add.
  function choose(type: LocalChatTemplate['type']): void {
    if (type === 'builtin') onChange({ type, name });
    else if (type === 'custom_inline') onChange({ type, template: source });
    else onChange({ type });
  }

  return (
    <>
      <SelectSettingField
        label={formatMessage(texts.chatTemplate)}
        description={formatMessage(texts.chatTemplateDescription)}
        value={template.type}
        options={[
          { value: 'embedded', label: formatMessage(texts.chatTemplateEmbedded) },
          { value: 'builtin', label: formatMessage(texts.chatTemplateBuiltin) },
          { value: 'custom_inline', label: formatMessage(texts.chatTemplateCustomInline) },
        ]}
        onChange={choose}
      />
      {template.type === 'builtin' && (
        <SelectSettingField
          label={formatMessage(texts.builtinChatTemplate)}
          description={formatMessage(texts.builtinChatTemplateDescription)}
          value={name}
          options={offered.filter(Boolean).map((value) => ({ value, label: value }))}
          onChange={(chosen) => onChange({ type: 'builtin', name: chosen })}
        />
      )}
      {template.type === 'custom_inline' && (
        <TextAreaSettingField
          label={formatMessage(texts.customChatTemplate)}
          description={formatMessage(texts.customChatTemplateDescription)}
          value={source}
          onChange={setSource}
          onBlur={() => {
            // Typing changes just the draft; the save waits until the field loses focus and is
            // left out when the text equals the saved one.
            if (source !== template.template) onChange({ type: 'custom_inline', template: source });
          }}
        />
      )}
    </>
  );
}
