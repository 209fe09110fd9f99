/*
 * Edits a list of name and value rows, either environment variables or request headers, with one
 * more row at the end for a new entry. The parent holds both the finished rows and the pending
 * one; only the fault of the last attempt to add lives here. Typing in the last row updates
 * `pending`, and `add` checks it, appends it and empties it. Changes to finished rows go through
 * `replace`. A row that stands for a stored secret stays locked until its edit button clears the
 * value.
 */
import { Pencil, Plus, X } from 'lucide-react';
import { type KeyboardEvent, useRef, useState } from 'react';
import { classes } from '../../../shell/classes.ts';
import { defineMessages, useIntl } from '../../../shell/i18n.ts';
import { Button } from '../../../shell/ui/Button.tsx';
import { IconButton } from '../../../shell/ui/IconButton.tsx';
import { Input } from '../../../shell/ui/Input.tsx';
import { isEnter } from '../../../shell/ui/keys.ts';
import { type ExtensionFormRow, isMasked } from './extensionForm.ts';
import {
  emptyRow,
  findNameFault,
  findNewRowFault,
  type RowFault,
  type RowKind,
} from './formChecks.ts';

const common = defineMessages({
  edit: { id: 'extensionRows.edit', defaultMessage: 'Change the value of {name}' },
  remove: { id: 'extensionRows.remove', defaultMessage: 'Remove {name}' },
  duplicate: {
    id: 'headersSection.duplicateHeader',
    defaultMessage: 'A header with this name already exists',
  },
});

const envVars = defineMessages({
  title: { id: 'envVarsSection.environmentVariables', defaultMessage: 'Environment Variables' },
  description: {
    id: 'envVarsSection.envVarsDescription',
    defaultMessage:
      'Add key-value pairs for environment variables. Click the "+" button to add after filling both fields. For existing secret values, click the edit button to modify.',
  },
  name: { id: 'envVarsSection.variableName', defaultMessage: 'Variable name' },
  value: { id: 'envVarsSection.value', defaultMessage: 'Value' },
  bothRequired: {
    id: 'envVarsSection.bothRequired',
    defaultMessage: 'Both variable name and value must be entered',
  },
  noSpaces: {
    id: 'envVarsSection.noSpaces',
    defaultMessage: 'Variable name cannot contain spaces',
  },
  add: { id: 'envVarsSection.add', defaultMessage: 'Add' },
});

const headers = defineMessages({
  title: { id: 'headersSection.requestHeaders', defaultMessage: 'Request Headers' },
  description: {
    id: 'headersSection.headersDescription',
    defaultMessage:
      'Add custom HTTP headers to include in requests to the MCP server. Click the "+" button to add after filling both fields.',
  },
  name: { id: 'headersSection.headerName', defaultMessage: 'Header name' },
  value: { id: 'headersSection.value', defaultMessage: 'Value' },
  bothRequired: {
    id: 'headersSection.bothRequired',
    defaultMessage: 'Both header name and value must be entered',
  },
  noSpaces: {
    id: 'headersSection.noSpaces',
    defaultMessage: 'Header name cannot contain spaces',
  },
  add: { id: 'headersSection.add', defaultMessage: 'Add' },
});

/**
 * The keys are the row kinds, and both sets must define the same message names, because the
 * section reads them without knowing the kind. A fault is used as a message name too:
 * `bothRequired` and `noSpaces` come from these sets, `duplicate` from `common`.
 */
const messagesByKind = { envVars, headers };

interface RowInputsProps {
  kind: RowKind;
  row: ExtensionFormRow;
  marksEmpty: boolean;
  hasBadName?: boolean;
  onChange: (row: ExtensionFormRow) => void;
  onKeyDown?: (event: KeyboardEvent) => void;
}

/** The name of a stored secret is locked with its value: under another name there would be none. */
function RowInputs({
  kind,
  row,
  marksEmpty,
  hasBadName = false,
  onChange,
  onKeyDown,
}: RowInputsProps) {
  const { formatMessage } = useIntl();
  const isLocked = isMasked(row);
  // Builds the props that both inputs share. A value of spaces counts as empty, but is marked only
  // when `marksEmpty` is set; a bad name marks the name input alone. Locked inputs are `readOnly`
  // and not disabled, so they can still take the focus.
  const input = (field: 'key' | 'value') => {
    const label = formatMessage(messagesByKind[kind][field === 'key' ? 'name' : 'value']);
    return {
      'aria-label': label,
      'aria-invalid': (marksEmpty && !row[field].trim()) || (field === 'key' && hasBadName),
      placeholder: label,
      value: row[field],
      readOnly: isLocked,
      spellCheck: false,
      autoComplete: 'off',
      className: classes(isLocked && 'bg-background-secondary text-text-tertiary'),
      onKeyDown,
    };
  };
  // Only typing a value sets `isEdited`. From then on the row can't count as masked, even if the
  // typed text equals the mask. Spreading `row` keeps `storedAs`.
  return (
    <>
      <Input {...input('key')} onChange={({ target }) => onChange({ ...row, key: target.value })} />
      <Input
        {...input('value')}
        onChange={({ target }) => onChange({ ...row, value: target.value, isEdited: true })}
      />
    </>
  );
}

interface RowsSectionProps {
  kind: RowKind;
  rows: readonly ExtensionFormRow[];
  pending: ExtensionFormRow;
  submitAttempted: boolean;
  onRowsChange: (rows: readonly ExtensionFormRow[]) => void;
  onPendingChange: (row: ExtensionFormRow) => void;
}

/**
 * The edit button finds its row through the `grid` class, so that class has to stay here.
 */
const rowClass = 'grid grid-cols-[1fr_1fr_80px] gap-2';

/** The environment variables or the request headers of an extension. */
export function RowsSection(props: RowsSectionProps) {
  const { kind, rows, pending, submitAttempted, onRowsChange, onPendingChange } = props;
  const { formatMessage } = useIntl();
  const messages = { ...common, ...messagesByKind[kind] };
  const [fault, setFault] = useState<RowFault>();
  const newRow = useRef<HTMLDivElement>(null);
  const focusNewRow = () => newRow.current?.querySelector('input')?.focus();

  function add(): void {
    const found = findNewRowFault(kind, pending, rows);
    // Set on success too: `undefined` clears the message of an earlier attempt.
    setFault(found);
    if (found) return;
    onRowsChange([...rows, pending]);
    onPendingChange(emptyRow);
    focusNewRow();
  }

  // A header that would get a faulty name is left as it was: the inputs are controlled, so the
  // rejected keystroke never appears. The row itself is taken out before the check, or it could
  // clash with its own old name. Changes to a value, and variables of either sort, skip the check.
  // `toSpliced` and `with` return copies, so the parent's array isn't mutated.
  function replace(index: number, row: ExtensionFormRow): void {
    const isRenamed = kind === 'headers' && row.key !== rows[index]?.key;
    if (isRenamed && findNameFault(kind, row.key, rows.toSpliced(index, 1))) return;
    onRowsChange(rows.with(index, row));
  }

  // Rows are keyed by index because names change while they are typed; a key made from the name
  // would remount the input at each keystroke and lose the focus.
  return (
    <fieldset className="grid min-w-0 gap-2">
      <legend className="text-sm">{formatMessage(messages.title)}</legend>
      <p className="text-xs text-pretty text-text-tertiary">
        {formatMessage(messages.description)}
      </p>
      {rows.map((row, index) => (
        <div key={index} className={rowClass}>
          <RowInputs
            kind={kind}
            row={row}
            marksEmpty={submitAttempted}
            onChange={(changed) => replace(index, changed)}
          />
          <div className="flex items-center justify-end gap-2">
            {isMasked(row) && (
              <IconButton
                label={formatMessage(messages.edit, { name: row.key })}
                className="size-9"
                onClick={({ currentTarget }) => {
                  // The second input of the row is the value. It takes the focus before the row is
                  // unmasked, since that removes the button which was just pressed.
                  currentTarget.closest('.grid')?.querySelectorAll('input')[1]?.focus();
                  replace(index, { ...row, value: '', isEdited: true });
                }}
              >
                <Pencil aria-hidden />
              </IconButton>
            )}
            <IconButton
              label={formatMessage(messages.remove, { name: row.key })}
              className="size-9"
              onClick={() => {
                // The pressed button may vanish with its row, so the focus first moves to the name
                // input of the new row.
                focusNewRow();
                onRowsChange(rows.toSpliced(index, 1));
              }}
            >
              <X aria-hidden />
            </IconButton>
          </div>
        </div>
      ))}
      <div ref={newRow} className={rowClass}>
        <RowInputs
          kind={kind}
          row={pending}
          marksEmpty={fault === 'bothRequired'}
          hasBadName={fault === 'noSpaces' || fault === 'duplicate'}
          onChange={(row) => {
            setFault(undefined);
            onPendingChange(row);
          }}
          onKeyDown={(event) => {
            // Enter adds the row; without `preventDefault` it would also submit the form around
            // it.
            if (!isEnter(event)) return;
            event.preventDefault();
            add();
          }}
        />
        <Button variant="outline" className="px-0" onClick={add}>
          <Plus aria-hidden />
          {formatMessage(messages.add)}
        </Button>
      </div>
      {fault && (
        <p role="alert" className="text-xs text-text-danger">
          {formatMessage(messages[fault])}
        </p>
      )}
    </fieldset>
  );
}
