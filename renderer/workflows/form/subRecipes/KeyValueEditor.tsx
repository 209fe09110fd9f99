/*
 * Edits a record of strings as a list of name and value pairs. What is being typed is local state,
 * while the pairs themselves belong to the parent and are drawn from the values prop. Adding and
 * removing both build a new record and pass it whole to onChange, so the list changes only when
 * the parent hands the new record back.
 */
import { Plus, X } from 'lucide-react';
import { useState } from 'react';
import { useIntl } from '../../../shell/i18n.ts';
import { IconButton } from '../../../shell/ui/IconButton.tsx';
import { Input } from '../../../shell/ui/Input.tsx';
import { onEnter } from '../TextField.tsx';
import { valueMessages as texts } from './subRecipeMessages.ts';

interface KeyValueEditorProps {
  values: Readonly<Record<string, string>>;
  /**
   * Receives the complete new record, which replaces the old one.
   */
  onChange: (values: Record<string, string>) => void;
  keyPlaceholder?: string;
  valuePlaceholder?: string;
}

/** Each name has a value. They stand in the order in which they were added. */
export function KeyValueEditor({
  values,
  onChange,
  keyPlaceholder,
  valuePlaceholder,
}: KeyValueEditorProps) {
  const { formatMessage } = useIntl();
  const [key, setKey] = useState('');
  const [value, setValue] = useState('');
  // Blanks alone do not count, for the name or for the value.
  const canAdd = key.trim() !== '' && value.trim() !== '';
  const add = () => {
    // The button is disabled in this case, but the text fields pass add to onEnter, which does not
    // go through the button.
    if (!canAdd) return;
    // A name that is already there gets the new value and keeps its place: { a: '1' } with “ a ”
    // and “2” becomes { a: '2' }.
    onChange({ ...values, [key.trim()]: value.trim() });
    setKey('');
    setValue('');
  };
  // The same text is the placeholder and the accessible label, as the fields have no visible
  // label.
  const keyLabel = keyPlaceholder ?? formatMessage(texts.defaultKeyPlaceholder);
  const valueLabel = valuePlaceholder ?? formatMessage(texts.defaultValuePlaceholder);
  const entries = Object.entries(values);
  return (
    <div className="grid gap-2">
      <div className="flex items-center gap-2">
        <Input
          aria-label={keyLabel}
          placeholder={keyLabel}
          value={key}
          onChange={({ target }) => setKey(target.value)}
          onKeyDown={onEnter(add)}
        />
        <Input
          aria-label={valueLabel}
          placeholder={valueLabel}
          value={value}
          onChange={({ target }) => setValue(target.value)}
          onKeyDown={onEnter(add)}
        />
        <IconButton label={formatMessage(texts.addValue)} disabled={!canAdd} onClick={add}>
          <Plus aria-hidden />
        </IconButton>
      </div>
      {entries.length > 0 && (
        <ul className="rounded-md border text-sm">
          {entries.map(([name, text]) => (
            <li key={name} className="flex items-center gap-2 py-1 pr-1 pl-3 not-first:border-t">
              <span className="min-w-0 flex-1 font-mono wrap-anywhere">
                {name} = {text}
              </span>
              <IconButton
                size="sm"
                label={formatMessage(texts.removeValue, { key: name })}
                onClick={() =>
                  onChange(Object.fromEntries(entries.filter(([other]) => other !== name)))
                }
              >
                <X aria-hidden />
              </IconButton>
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}
