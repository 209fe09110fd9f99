/*
 * Edits a list of HTTP headers: finished rows above, and one pending row below that joins them by
 * the button or Enter. Both the list and the pending row belong to the parent and come back
 * changed through onChange; only the fault of a failed add is kept here. The two places are
 * checked at different times: the pending row when it is added, a finished row at each change of
 * its name.
 */
import { Plus, X } from 'lucide-react';
import { type KeyboardEvent, useState } from 'react';
import { defineMessages, useIntl } from '../../../shell/i18n.ts';
import { isEnter } from '../../../shell/ui/keys.ts';
import { Button } from '../../../shell/ui/Button.tsx';
import { IconButton } from '../../../shell/ui/IconButton.tsx';
import { Input } from '../../../shell/ui/Input.tsx';
import {
  canRenameHeader,
  findHeaderFault,
  type HeaderFault,
  type HeaderRow,
} from './customProviderFields.ts';

const messages = defineMessages({
  customHeaders: { id: 'customProviderForm.customHeaders', defaultMessage: 'Custom Headers' },
  customHeadersHint: {
    id: 'customProviderForm.customHeadersHint',
    defaultMessage:
      'Add custom HTTP headers to include in requests to the provider. Click the "+" button to add after filling both fields.',
  },
  headerNamePlaceholder: {
    id: 'customProviderForm.headerNamePlaceholder',
    defaultMessage: 'Header name',
  },
  valuePlaceholder: { id: 'customProviderForm.valuePlaceholder', defaultMessage: 'Value' },
  add: { id: 'customProviderForm.add', defaultMessage: 'Add' },
  removeHeader: {
    id: 'customProviderForm.removeHeader',
    defaultMessage: 'Remove header {name}',
  },
});

/**
 * Typed by HeaderFault, so that a new kind of fault without a text fails to compile.
 */
const headerMessages: Record<HeaderFault, { id: string; defaultMessage: string }> = defineMessages({
  bothRequired: {
    id: 'customProviderForm.headerBothRequired',
    defaultMessage: 'Both header name and value must be entered',
  },
  noSpaces: {
    id: 'customProviderForm.headerNoSpaces',
    defaultMessage: 'Header name cannot contain spaces',
  },
  duplicate: {
    id: 'customProviderForm.headerDuplicate',
    defaultMessage: 'A header with this name already exists',
  },
});

interface HeaderFieldsProps {
  headers: readonly HeaderRow[];
  newHeader: HeaderRow;
  /**
   * Carries only the parts that changed; a missing part means unchanged, not empty. Adding a
   * header sends both parts.
   */
  onChange: (changed: { headers?: readonly HeaderRow[]; newHeader?: HeaderRow }) => void;
}

/** The HTTP headers that go with every request to a provider. */
export function HeaderFields({ headers, newHeader, onChange }: HeaderFieldsProps) {
  const { formatMessage } = useIntl();
  // Also decides which input is marked: bothRequired marks the blank ones, so a name without a
  // value marks the value alone, while the other faults mark the name.
  const [fault, setFault] = useState<HeaderFault>();
  const nameLabel = formatMessage(messages.headerNamePlaceholder);
  const valueLabel = formatMessage(messages.valuePlaceholder);

  function add(): void {
    const found = findHeaderFault(newHeader, headers);
    setFault(found);
    if (found) return;
    // The longer list and the emptied row travel in one call, so the header is not both listed and
    // pending in between.
    onChange({ headers: [...headers, newHeader], newHeader: { key: '', value: '' } });
  }

  const type = (changed: Partial<HeaderRow>) => {
    // The message speaks of the row as it was at the last add, so an edit takes it away.
    setFault(undefined);
    onChange({ newHeader: { ...newHeader, ...changed } });
  };
  const addByEnter = (event: KeyboardEvent) => {
    if (!isEnter(event)) return;
    // Inside a form, Enter in an input would otherwise submit the whole form.
    event.preventDefault();
    add();
  };
  // Builds a new array and leaves the given one untouched. Rows are told apart by position, so the
  // index must come from the same headers.
  const replace = (index: number, row: HeaderRow) =>
    onChange({ headers: headers.map((header, at) => (at === index ? row : header)) });

  // Rows are keyed by index; a key made from the name would change with each letter, remount the
  // row and take the focus away.
  return (
    <fieldset className="grid gap-2">
      <legend className="text-sm">{formatMessage(messages.customHeaders)}</legend>
      <p className="text-xs text-text-tertiary">{formatMessage(messages.customHeadersHint)}</p>
      {headers.map((header, index) => (
        <div key={index} className="grid grid-cols-[1fr_1fr_36px] gap-2">
          <Input
            aria-label={nameLabel}
            spellCheck={false}
            value={header.key}
            onChange={({ target }) => {
              // The row itself is left out, or its own present name could count as a duplicate. If
              // canRenameHeader refuses, nothing is sent and the controlled input goes on showing
              // the old name.
              const others = headers.filter((_, at) => at !== index);
              if (canRenameHeader(target.value, others)) {
                replace(index, { ...header, key: target.value });
              }
            }}
          />
          <Input
            aria-label={valueLabel}
            spellCheck={false}
            value={header.value}
            onChange={({ target }) => replace(index, { ...header, value: target.value })}
          />
          <IconButton
            label={formatMessage(messages.removeHeader, { name: header.key })}
            className="size-9"
            onClick={() => onChange({ headers: headers.filter((_, at) => at !== index) })}
          >
            <X />
          </IconButton>
        </div>
      ))}
      <div className="grid grid-cols-[1fr_1fr_auto] gap-2">
        <Input
          aria-label={nameLabel}
          placeholder={nameLabel}
          spellCheck={false}
          aria-invalid={fault !== undefined && (fault !== 'bothRequired' || !newHeader.key.trim())}
          value={newHeader.key}
          onChange={(event) => type({ key: event.target.value })}
          onKeyDown={addByEnter}
        />
        <Input
          aria-label={valueLabel}
          placeholder={valueLabel}
          spellCheck={false}
          aria-invalid={fault === 'bothRequired' && !newHeader.value.trim()}
          value={newHeader.value}
          onChange={(event) => type({ value: event.target.value })}
          onKeyDown={addByEnter}
        />
        <Button variant="outline" onClick={add}>
          <Plus aria-hidden />
          {formatMessage(messages.add)}
        </Button>
      </div>
      {fault && (
        <p role="alert" className="text-xs text-text-danger">
          {formatMessage(headerMessages[fault])}
        </p>
      )}
    </fieldset>
  );
}
