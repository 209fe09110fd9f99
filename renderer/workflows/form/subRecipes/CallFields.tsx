/*
 * Shows the settings for how a subrecipe is called: the sequential switch and the values it is
 * given beforehand. It keeps no state of its own; each edit is reported to the caller, which
 * passes the new call back in.
 */
import { type MessageDescriptor, useIntl } from '../../../shell/i18n.ts';
import { Checkbox } from '../../../shell/ui/Checkbox.tsx';
import { KeyValueEditor } from './KeyValueEditor.tsx';
import type { SubRecipeCall } from './subRecipe.ts';

interface CallFieldsProps {
  texts: Record<
    'sequentialLabel' | 'sequentialHint' | 'preconfiguredValues' | 'preconfiguredValuesHint',
    MessageDescriptor
  >;
  call: SubRecipeCall;
  /**
   * Receives only the field that changed, for example { isSequential: true }, so the caller must
   * merge it into the call. values comes as a whole.
   */
  onChange: (changes: Partial<SubRecipeCall>) => void;
}

/** How the agent calls a subrecipe. */
export function CallFields({ texts, call, onChange }: CallFieldsProps) {
  const { formatMessage } = useIntl();
  return (
    <>
      <Checkbox
        checked={call.isSequential}
        onChange={({ target }) => onChange({ isSequential: target.checked })}
      >
        {formatMessage(texts.sequentialLabel)}{' '}
        <span className="text-xs text-text-tertiary">{formatMessage(texts.sequentialHint)}</span>
      </Checkbox>
      <fieldset className="grid min-w-0 gap-1">
        <legend className="text-sm">{formatMessage(texts.preconfiguredValues)}</legend>
        <p className="text-xs text-text-tertiary">{formatMessage(texts.preconfiguredValuesHint)}</p>
        <KeyValueEditor values={call.values} onChange={(values) => onChange({ values })} />
      </fieldset>
    </>
  );
}
