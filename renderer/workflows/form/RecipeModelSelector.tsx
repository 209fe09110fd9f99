/*
 * Lets the user choose a provider and then one of its models, or type a model name that is not
 * listed. Loading runs in two stages: the configured providers come first, and their result is the
 * input for loading the models. The choice itself belongs to the parent, with undefined for
 * "none"; inside, the empty string stands for that, so it can be an ordinary option. Choosing
 * another provider clears the model, since a model name means something only together with its
 * provider.
 */
import { useId, useState } from 'react';
import { acpListProviderDetails, type ProviderDetails } from '../../agent/providers/providers.ts';
import { useLoaded } from '../../lib/useLoaded.ts';
import { fetchProviderModels } from '../../models/modelAndProvider.ts';
import { StyledSelect } from '../../models/StyledSelect.tsx';
import { useIntl } from '../../shell/i18n.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { modelPickerMessages as texts } from './pickerMessages.ts';
import { TextField } from './TextField.tsx';

async function listConfiguredProviders(): Promise<ProviderDetails[]> {
  try {
    return (await acpListProviderDetails()).filter((provider) => provider.is_configured);
  } catch (error) {
    console.error('Failed to list the providers for a recipe:', error);
    // Thrown on after logging, because otherwise the failure would look like a successful load
    // without a result.
    throw error;
  }
}

/**
 * While the providers are still missing this resolves to undefined without a request, which the
 * component takes for "not loaded yet".
 */
const listModels = async (providers: readonly ProviderDetails[] | undefined) =>
  providers && (await fetchProviderModels(providers));

interface RecipeModelSelectorProps {
  selectedProvider: string | undefined;
  selectedModel: string | undefined;
  /**
   * Undefined means that the recipe names none and the usual one applies.
   */
  onProviderChange: (provider: string | undefined) => void;
  onModelChange: (model: string | undefined) => void;
}

/** The provider and the model that a recipe runs with, in place of the usual ones. */
export function RecipeModelSelector({
  selectedProvider = '',
  selectedModel = '',
  onProviderChange,
  onModelChange,
}: RecipeModelSelectorProps) {
  const { formatMessage } = useIntl();
  const providerId = useId();
  const modelId = useId();
  const providers = useLoaded('configured', listConfiguredProviders);
  // The loaded providers act as the key here, so the models are asked for again once that value
  // changes.
  const models = useLoaded(providers.value, listModels);
  // Covers the time when the user asked for the text field but the typed name does not yet, or no
  // longer, call for it.
  const [isTyping, setTyping] = useState(false);

  const usual = { value: '', label: formatMessage(texts.useDefaultProvider) };
  const providerOptions = [
    usual,
    ...(providers.value ?? []).map(({ name, metadata }) => ({
      value: name,
      label: metadata.display_name,
    })),
  ];
  // A provider whose models failed to load counts as having no list. The select then has no
  // options, and a model that was already chosen moves to the text field because it is not among
  // the names.
  const list = models.value?.find(
    ({ provider, error }) => provider.name === selectedProvider && !error,
  );
  const names = (list?.models ?? []).map(({ name }) => name);
  // A marker for the option that opens the text field, such as "__custom__:Local". The prefix
  // keeps it apart from real model names in the same list.
  const custom = `__custom__:${selectedProvider}`;
  // A model that is not offered stays to be seen.
  const isTyped =
    isTyping ||
    Boolean(models.value && selectedProvider && selectedModel && !names.includes(selectedModel));
  // Failures have to be ruled out: if the providers cannot be listed, the models never arrive, and
  // the select would stay disabled with its loading text.
  const isLoading = !providers.hasFailed && !models.value && !models.hasFailed;

  // Clearing the select passes undefined, which the default turns into the empty string, the same
  // as picking the usual provider.
  const chooseProvider = (provider = '') => {
    onProviderChange(provider || undefined);
    onModelChange(undefined);
    setTyping(false);
  };
  // Called without an argument by the button that leads back to the list: that ends typing and
  // drops the typed name, so the select starts out empty.
  const chooseModel = (model = '') => {
    setTyping(model === custom);
    // The marker must not reach the parent as a model, so choosing it reports undefined and leaves
    // the field blank for typing.
    onModelChange(model === custom ? undefined : model || undefined);
  };

  return (
    <section className="grid gap-3">
      {(providers.hasFailed || models.hasFailed) && (
        <p
          role="alert"
          className="rounded-md border border-border-danger px-3 py-2 text-sm text-text-danger"
        >
          {formatMessage(texts.fetchError)}
        </p>
      )}
      <div className="grid gap-1">
        <label htmlFor={providerId} className="text-sm">
          {formatMessage(texts.providerLabel)}
        </label>
        <StyledSelect
          id={providerId}
          options={providers.value ? providerOptions : []}
          value={providerOptions.find(({ value }) => value === selectedProvider) ?? null}
          placeholder={formatMessage(texts.selectProvider)}
          isClearable={selectedProvider !== ''}
          onChange={(option) => chooseProvider(option?.value)}
        />
        <p className="text-xs text-text-tertiary">{formatMessage(texts.providerHint)}</p>
      </div>
      {isTyped ? (
        <TextField
          label={formatMessage(texts.modelLabel)}
          hint={formatMessage(texts.modelHint)}
          placeholder={formatMessage(texts.enterCustomModel)}
          action={
            <Button variant="ghost" size="xs" onClick={() => chooseModel()}>
              {formatMessage(texts.backToModelList)}
            </Button>
          }
          value={selectedModel}
          onChange={(model) => {
            // Keeps the text field in place during typing. Without it, emptying the field or
            // passing through a listed name, such as "small" on the way to "small-2", would swap
            // it for the select in mid-word.
            setTyping(true);
            onModelChange(model || undefined);
          }}
        />
      ) : (
        <div className="grid gap-1">
          <label htmlFor={modelId} className="text-sm">
            {formatMessage(texts.modelLabel)}
          </label>
          <StyledSelect
            id={modelId}
            options={
              list
                ? [
                    ...names.map((name) => ({ value: name, label: name })),
                    { value: custom, label: formatMessage(texts.enterModelNotListed) },
                  ]
                : []
            }
            value={
              selectedModel && !isLoading ? { value: selectedModel, label: selectedModel } : null
            }
            placeholder={formatMessage(isLoading ? texts.loadingModels : texts.selectModel)}
            isClearable
            isDisabled={isLoading}
            onChange={(option) => chooseModel(option?.value)}
          />
          <p className="text-xs text-text-tertiary">{formatMessage(texts.modelHint)}</p>
        </div>
      )}
    </section>
  );
}
