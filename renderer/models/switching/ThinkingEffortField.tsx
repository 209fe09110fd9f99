/*
 * Draws a labelled select for the thinking effort. The field holds no state: the current effort
 * comes in as value, and a pick goes straight out through onChange. Its options are built from
 * efforts, so that array sets their order and their number.
 */
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { Field } from '../../shell/ui/Field.tsx';
import { Select } from '../../shell/ui/Select.tsx';
import { type Effort, efforts } from './thinkingEffort.ts';

const messages = defineMessages({
  thinkingEffort: { id: 'switchModelModal.thinkingEffort', defaultMessage: 'Thinking Effort' },
  selectEffortLevel: {
    id: 'switchModelModal.selectEffortLevel',
    defaultMessage: 'Select effort level',
  },
});

/**
 * The keys must be the same words as the entries of efforts, because each option looks up its
 * label with effortMessages[value]. An effort added there needs a message here; 'max', for
 * instance, finds the text that begins with "Max".
 */
const effortMessages = defineMessages({
  off: {
    id: 'switchModelModal.thinkingEffortOff',
    defaultMessage: 'Off - No extended thinking',
  },
  low: {
    id: 'switchModelModal.claudeEffortLow',
    defaultMessage: 'Low - Minimal thinking, fastest responses',
  },
  medium: {
    id: 'switchModelModal.claudeEffortMedium',
    defaultMessage: 'Medium - Moderate thinking',
  },
  high: {
    id: 'switchModelModal.claudeEffortHigh',
    defaultMessage: 'High - Deep reasoning (default)',
  },
  max: {
    id: 'switchModelModal.claudeEffortMax',
    defaultMessage: 'Max - No constraints on thinking depth',
  },
});
interface ThinkingEffortFieldProps {
  value: Effort;
  onChange: (effort: Effort) => void;
}

export function ThinkingEffortField({ value: effort, onChange }: ThinkingEffortFieldProps) {
  const { formatMessage } = useIntl();
  return (
    <Field label={formatMessage(messages.thinkingEffort)}>
      <Select
        aria-label={formatMessage(messages.thinkingEffort)}
        placeholder={formatMessage(messages.selectEffortLevel)}
        value={effort}
        onValueChange={onChange}
        options={efforts.map((value) => ({
          value,
          label: formatMessage(effortMessages[value]),
        }))}
      />
    </Field>
  );
}
