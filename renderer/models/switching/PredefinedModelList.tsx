/*
 * Renders a scrollable radio group of the models it is given, with a fault text below it. It keeps
 * no state: the chosen model comes in from the caller, and a click hands the whole model object
 * back through onChoose. A label falls back from an empty or missing alias to the model's name.
 */
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { Radio } from '../../shell/ui/Checkbox.tsx';
import { FaultText } from '../providers/FaultText.tsx';
import type { PredefinedModel } from '../predefinedModels.ts';

const messages = defineMessages({
  chooseModel: { id: 'switchModelModal.chooseModel', defaultMessage: 'Choose a model:' },
  recommended: { id: 'switchModelModal.recommended', defaultMessage: 'Recommended' },
});

interface PredefinedModelListProps {
  models: readonly PredefinedModel[];
  /**
   * Compared by identity with the entries of models, so it has to be one of those very objects; an
   * equal copy would leave every radio unchecked. Undefined checks none.
   */
  chosen: PredefinedModel | undefined;
  onChoose: (model: PredefinedModel) => void;
  fault: string | undefined;
}

export function PredefinedModelList({ models, chosen, onChoose, fault }: PredefinedModelListProps) {
  const { formatMessage } = useIntl();
  return (
    <fieldset className="grid gap-1">
      <legend className="mb-1 text-sm">{formatMessage(messages.chooseModel)}</legend>
      <div className="grid max-h-64 gap-0.5 overflow-y-auto rounded-lg border p-1">
        {models.map((model) => (
          <Radio
            key={model.id ?? `${model.provider}/${model.name}`}
            name="predefined-model"
            className="cursor-pointer rounded-md px-2 py-1.5 hover:bg-background-secondary"
            checked={model === chosen}
            onChange={() => onChoose(model)}
          >
            {model.alias || model.name}
            {model.alias?.includes('recommended') && (
              <span className="ml-2 rounded-sm bg-background-tertiary px-1.5 text-xs text-text-secondary">
                {formatMessage(messages.recommended)}
              </span>
            )}
            <span className="block text-xs text-text-tertiary">
              {model.subtext} • {model.provider}
            </span>
          </Radio>
        ))}
      </div>
      <FaultText>{fault}</FaultText>
    </fieldset>
  );
}
