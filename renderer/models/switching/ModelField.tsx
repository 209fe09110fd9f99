/*
 * Lets the user pick a model from a provider's list or type its name. The parent owns the chosen
 * name and the mode, and gets each change through onChange; only the search text lives here. The
 * branches run in a fixed order: local provider without models, failed provider, typed name, then
 * the list. The list leads to typing through a special option, and a button leads back.
 */
import { HardDriveDownload, TriangleAlert } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { Field } from '../../shell/ui/Field.tsx';
import { Input } from '../../shell/ui/Input.tsx';
import { FaultText } from '../providers/FaultText.tsx';
import type { ProviderModelList } from '../modelAndProvider.ts';
import { CUSTOM_MODEL } from './preferredModel.ts';
import { StyledSelect } from '../StyledSelect.tsx';

const messages = defineMessages({
  selectModelPlaceholder: {
    id: 'switchModelModal.selectModelPlaceholder',
    defaultMessage: 'Select a model, type to search',
  },
  loadingModels: { id: 'switchModelModal.loadingModels', defaultMessage: 'Loading models…' },
  noModelsListed: {
    id: 'switchModelModal.noModelsListed',
    defaultMessage: 'The provider lists no models. Type the name of the one you want.',
  },
  enterModelNotListed: {
    id: 'switchModelModal.enterModelNotListed',
    defaultMessage: 'Enter a model not listed...',
  },
  useTypedModel: { id: 'switchModelModal.useTypedModel', defaultMessage: 'Use: "{model}"' },
  customModelName: { id: 'switchModelModal.customModelName', defaultMessage: 'Custom model name' },
  typeModelName: { id: 'switchModelModal.typeModelName', defaultMessage: 'Type model name here' },
  backToModelList: {
    id: 'switchModelModal.backToModelList',
    defaultMessage: 'Back to model list',
  },
  localModelsTitle: {
    id: 'switchModelModal.localModelsTitle',
    defaultMessage: 'Local models need to be downloaded first',
  },
  localModelsDescription: {
    id: 'switchModelModal.localModelsDescription',
    defaultMessage:
      'To use local inference, you need to download a model to your computer first. Go to Settings → Local Inference to manage local models.',
  },
  goToSettings: { id: 'switchModelModal.goToSettings', defaultMessage: 'Go to Settings' },
  couldNotContactProvider: {
    id: 'switchModelModal.couldNotContactProvider',
    defaultMessage: 'Could not contact provider',
  },
  checkProviderConfig: {
    id: 'switchModelModal.checkProviderConfig',
    defaultMessage: 'Check your provider configuration in Settings → Models → Configure providers',
  },
});

interface ModelFieldProps {
  /** Nothing while it loads. */
  list: ProviderModelList | undefined;
  /**
   * Empty when nothing is chosen.
   */
  model: string;
  /**
   * True while the name is entered by hand instead of being picked from the list.
   */
  typed: boolean;
  fault: string | undefined;
  /**
   * The flag cleared is true only when the user empties the list's selection. Typing and going
   * back to the list leave it out, so an empty model alone does not mean that it was cleared.
   */
  onChange: (change: { model: string; typed: boolean; cleared?: boolean }) => void;
  onOpenSettings: () => void;
}

/** A model of one provider: out of its list, or by its name. */
export function ModelField(props: ModelFieldProps) {
  const { list, model, typed, fault, onChange } = props;
  // While the list is undefined, so are these three. The first two branches are then skipped and
  // the disabled list shows that it is loading, unless a name is being typed.
  const { provider, error, warning } = list ?? {};
  const models = list?.models ?? [];
  const isLoading = !list;
  const { formatMessage } = useIntl();
  const [search, setSearch] = useState('');

  // Stands before the other branches because a typed name is no way out here: the notice leads to
  // the settings instead.
  if (provider?.name === 'local' && models.length === 0) {
    return (
      <Notice icon={HardDriveDownload} title={formatMessage(messages.localModelsTitle)}>
        <p>{formatMessage(messages.localModelsDescription)}</p>
        <Button variant="outline" size="sm" className="mt-2" onClick={props.onOpenSettings}>
          {formatMessage(messages.goToSettings)}
        </Button>
      </Notice>
    );
  }

  // Shared by the failed and the typed branch. Each keystroke reports typed as true, so a name
  // entered after a failure stays in typing mode when the list later arrives.
  const nameField = (
    <Field label={formatMessage(messages.customModelName)} error={fault}>
      <Input
        // oxlint-disable-next-line jsx-a11y/no-autofocus -- the list that it replaces had the focus
        autoFocus={typed}
        value={model}
        placeholder={formatMessage(messages.typeModelName)}
        onChange={(event) => onChange({ model: event.target.value, typed: true })}
      />
    </Field>
  );
  // Comes before the typed branch, since a button back to the list would lead nowhere without a
  // list.
  if (error) {
    return (
      <>
        <Notice icon={TriangleAlert} title={formatMessage(messages.couldNotContactProvider)} warns>
          <p>{error}</p>
          <p>{formatMessage(messages.checkProviderConfig)}</p>
        </Notice>
        {nameField}
      </>
    );
  }
  // Going back empties the name, so a half-typed one does not appear as the list's selection.
  if (typed) {
    return (
      <div className="relative">
        {nameField}
        <Button
          variant="ghost"
          size="xs"
          className="absolute -top-0.5 right-0"
          onClick={() => onChange({ model: '', typed: false })}
        >
          {formatMessage(messages.backToModelList)}
        </Button>
      </div>
    );
  }

  // Without the loading test, the notice about a provider without models would show before the
  // provider has answered.
  const isEmpty = !isLoading && models.length === 0;
  const placeholder = formatMessage(
    isLoading ? messages.loadingModels : messages.selectModelPlaceholder,
  );
  // The fault is shown separately here, while the text field gets it through its Field.
  return (
    <div>
      <StyledSelect
        aria-label={placeholder}
        placeholder={placeholder}
        isClearable
        isDisabled={isLoading}
        options={findOptions()}
        value={model && !isLoading ? { value: model, label: model } : null}
        onSearch={setSearch}
        onChange={(option) => {
          // The special option must be caught first, or its marker value would be reported as a
          // model name. Clearing gives a null option, which is reported as an empty model with
          // cleared set.
          if (option?.value === CUSTOM_MODEL) onChange({ model: '', typed: true });
          else onChange({ model: option?.value ?? '', typed: false, cleared: !option });
        }}
      />
      <FaultText>{fault}</FaultText>
      {(warning || isEmpty) && (
        <Notice icon={TriangleAlert} warns>
          {warning ?? formatMessage(messages.noModelsListed)}
        </Notice>
      )}
    </div>
  );

  // With the models 'gpt-a' and 'gpt-b', searching for 'B' leaves 'gpt-b'. Searching for 'xyz'
  // gives a single option that uses 'xyz' itself.
  function findOptions() {
    const text = search.trim();
    const options = models.map(({ name }) => ({ value: name, label: name }));
    if (!text) {
      // Without a search the entry for an unlisted model ends the list, except for providers of
      // type 'Custom'. Those still accept an unlisted name through the search.
      const label = formatMessage(messages.enterModelNotListed);
      return provider?.provider_type === 'Custom'
        ? options
        : [...options, { value: CUSTOM_MODEL, label }];
    }
    const found = options.filter(({ value }) => value.toLowerCase().includes(text.toLowerCase()));
    if (found.length > 0) return found;
    // The value is the typed text and only the label is a sentence, so picking this works like
    // picking a listed model.
    return [{ value: text, label: formatMessage(messages.useTypedModel, { model: text }) }];
  }
}

interface NoticeProps {
  icon: typeof TriangleAlert;
  title?: string;
  /**
   * Colours the icon and gives the notice the alert role, by which screen readers announce it when
   * it appears.
   */
  warns?: boolean;
  children: ReactNode;
}

/**
 * The icon is renamed with a capital because JSX takes a lowercase tag for an HTML element.
 */
function Notice({ icon: Icon, title, warns = false, children }: NoticeProps) {
  return (
    <div
      role={warns ? 'alert' : undefined}
      className="mt-2 grid grid-cols-[16px_1fr] gap-2 rounded-lg border bg-background-secondary px-3 py-2.5 text-sm text-text-secondary"
    >
      <Icon
        className={warns ? 'mt-0.5 size-4 text-text-warning' : 'mt-0.5 size-4'}
        strokeWidth={1.75}
        aria-hidden
      />
      <div className="min-w-0 wrap-anywhere">
        {title && <b className="text-text-primary">{title}</b>}
        {children}
      </div>
    </div>
  );
}
