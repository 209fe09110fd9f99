/*
 * Edits a list of name and value pairs whose rows and unfinished new line both belong to the
 * caller. Every change goes out as a new array or a new row through `onRowsChange` and
 * `onPendingChange`; only the fault of the new line is kept here. `RowInputs` draws the two fields
 * for listed rows and for the new line alike. A new pair is checked when it is added, a changed
 * name while it is typed.
 */
import { Pencil, Plus, X } from 'lucide-react';
import { type KeyboardEvent, useRef, useState } from 'react';
import { classes } from '../classes.ts';
import { defineMessages, type MessageDescriptor, useIntl } from '../i18n.ts';
import { Button } from './Button.tsx';
import { IconButton } from './IconButton.tsx';
import { Input } from './Input.tsx';
import { isEnter } from './keys.ts';
import { findNameFault, findPairFault, type Pair, type PairFault } from './pairs.ts';

const common = defineMessages({
  edit: { id: 'extensionRows.edit', defaultMessage: 'Change the value of {name}' },
});

/** `remove` is given the row's `name`. */
type PairMessages = Record<
  'title' | 'description' | 'name' | 'value' | 'add' | 'remove' | PairFault,
  MessageDescriptor
>;

interface RowInputsProps<Row> {
  messages: PairMessages;
  row: Row;
  isLocked?: boolean;
  /**
   * Marks a field as invalid while it holds nothing but blanks.
   */
  marksEmpty: boolean;
  hasBadName?: boolean;
  onChange: (row: Row) => void;
  onKeyDown?: (event: KeyboardEvent) => void;
}

/** The name of a stored secret is locked with its value: under another name there would be none. */
function RowInputs<Row extends Pair>({
  messages,
  row,
  isLocked = false,
  marksEmpty,
  hasBadName = false,
  onChange,
  onKeyDown,
}: RowInputsProps<Row>) {
  const { formatMessage } = useIntl();
  // Both fields share these properties; only the name field can also be marked by `hasBadName`.
  // The label doubles as the placeholder.
  const input = (field: 'key' | 'value') => {
    const label = formatMessage(messages[field === 'key' ? 'name' : 'value']);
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

interface PairRowsProps<Row> {
  messages: PairMessages;
  rows: readonly Row[];
  /** Typed and not yet added to the others. */
  pending: Row;
  /** No name comes twice, and none gets a blank later: headers are so. */
  hasUniqueNames: boolean;
  marksEmpty?: boolean;
  /** Whether a row stands for a stored secret, which can only be replaced. */
  isMasked?: (row: Row) => boolean;
  /**
   * Gets the whole list, never a single row. The list passed in is not changed.
   */
  onRowsChange: (rows: readonly Row[]) => void;
  onPendingChange: (row: Row) => void;
}

/**
 * Each row spans the three columns of the fieldset and takes over their widths, so fields and
 * buttons line up. The `grid` class is also what the edit button searches for to find its row.
 */
const rowClass = 'col-span-full grid grid-cols-subgrid';

/** A list of names and values with a line for the next one. */
export function PairRows<Row extends Pair>(props: PairRowsProps<Row>) {
  const { messages, rows, pending, hasUniqueNames, onRowsChange, onPendingChange } = props;
  const { marksEmpty = false, isMasked = () => false } = props;
  const { formatMessage } = useIntl();
  // Concerns the new line only. Typing there clears it, and the next attempt to add sets it again.
  const [fault, setFault] = useState<PairFault>();
  const newRow = useRef<HTMLDivElement>(null);
  // The first input of the new line is its name field.
  const focusNewRow = () => newRow.current?.querySelector('input')?.focus();

  function add(): void {
    // Where names may repeat, an empty list is passed, so there is no row for the new name to
    // clash with.
    const found = findPairFault(pending, hasUniqueNames ? rows : []);
    setFault(found);
    if (found) return;
    onRowsChange([...rows, pending]);
    // Spreading keeps whatever other fields the caller's row type has; only name and value are
    // emptied.
    onPendingChange({ ...pending, key: '', value: '' });
    focusNewRow();
  }

  // Refuses a new name that has a fault by not reporting it, so the field keeps the old one. With
  // rows A and B, renaming B to A changes nothing. The row itself is taken out of the comparison,
  // and a change of the value alone skips the check.
  function replace(index: number, row: Row): void {
    const isRenamed = hasUniqueNames && row.key !== rows[index]?.key;
    if (isRenamed && findNameFault(row.key, rows.toSpliced(index, 1))) return;
    onRowsChange(rows.with(index, row));
  }

  return (
    <fieldset className="grid min-w-0 grid-cols-[1fr_1fr_minmax(80px,auto)] gap-2">
      <legend className="text-sm">{formatMessage(messages.title)}</legend>
      <p className="col-span-full text-xs text-pretty text-text-tertiary">
        {formatMessage(messages.description)}
      </p>
      {rows.map((row, index) => (
        <div key={index} className={rowClass}>
          <RowInputs
            messages={messages}
            row={row}
            isLocked={isMasked(row)}
            marksEmpty={marksEmpty}
            onChange={(changed) => replace(index, changed)}
          />
          <div className="flex items-center justify-end gap-2">
            {isMasked(row) && (
              <IconButton
                label={formatMessage(common.edit, { name: row.key })}
                className="size-9"
                onClick={({ currentTarget }) => {
                  // Index 1 is the value field, after the name. Focus moves before the row
                  // changes, since a row that is no longer masked loses this button.
                  currentTarget.closest('.grid')?.querySelectorAll('input')[1]?.focus();
                  // The stored value is not shown for editing: the row starts again from an empty
                  // one, marked as edited.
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
                // The pressed button can vanish with its row, so focus first goes to a place that
                // stays.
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
          messages={messages}
          row={pending}
          marksEmpty={fault === 'bothRequired'}
          hasBadName={fault === 'noSpaces' || fault === 'duplicate'}
          onChange={(row) => {
            setFault(undefined);
            onPendingChange(row);
          }}
          onKeyDown={(event) => {
            // Other keys type as usual. Enter adds the pair, and its default is prevented so that
            // it does not also submit a form around the list.
            if (!isEnter(event)) return;
            event.preventDefault();
            add();
          }}
        />
        <Button variant="outline" className="px-2" onClick={add}>
          <Plus aria-hidden />
          {formatMessage(messages.add)}
        </Button>
      </div>
      {fault && (
        <p role="alert" className="col-span-full text-xs text-text-danger">
          {formatMessage(messages[fault])}
        </p>
      )}
    </fieldset>
  );
}
