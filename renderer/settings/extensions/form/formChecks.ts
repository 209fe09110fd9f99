/*
 * Pure checks over what the extension form holds: which fields are at fault, whether it may be
 * saved, and how it differs from where it started. isFormValid joins the field faults with a rule
 * for the rows of the kinds that the type shows. withPendingRows folds a typed but not yet added
 * row into the form, and hasUnsavedChanges rests partly on the comparison in hasOtherConnection.
 * Nothing here keeps state or alters its arguments.
 */
import { findPairFault } from '../../../shell/ui/pairs.ts';
import { type ExtensionFormData, type ExtensionFormRow, workingTimeout } from './extensionForm.ts';

type RowKind = 'envVars' | 'headers';

/** What stands in the two fields for a new row, and has not been added. */
export type PendingRows = Record<RowKind, ExtensionFormRow>;

export const emptyRow: ExtensionFormRow = { key: '', value: '', isEdited: true };

export function isWebAddress(text: string): boolean {
  return /^https?:\/\//i.test(text.trim()) && URL.canParse(text);
}

export function findFieldFaults(form: ExtensionFormData) {
  const isRemote = form.type === 'streamable_http';
  // Text that is no number becomes NaN, which fails the comparison below and so counts as a fault.
  const seconds = Number(workingTimeout(form));
  return {
    name: !form.name.trim(),
    cmd: form.type === 'stdio' && !form.cmd?.trim(),
    endpoint: isRemote && !form.endpoint?.trim(),
    address: isRemote && !isWebAddress(form.endpoint ?? ''),
    timeout: !(seconds > 0 && seconds <= Number.MAX_SAFE_INTEGER),
  };
}
export type FieldFaults = ReturnType<typeof findFieldFaults>;

/** The kinds of rows that the form shows for its type. */
export function rowKindsOf({ type }: ExtensionFormData): RowKind[] {
  if (type === 'builtin') return [];
  return type === 'stdio' ? ['envVars'] : ['envVars', 'headers'];
}

export function isFormValid(form: ExtensionFormData): boolean {
  // Header rows left over from another type do not hold up a stdio form.
  const rows = rowKindsOf(form).flatMap((kind) => form[kind]);
  return (
    form.type !== 'builtin' &&
    !Object.values(findFieldFaults(form)).includes(true) &&
    rows.every(({ key, value }) => Boolean(key) === Boolean(value))
  );
}

/** A complete new row counts although it was never added. */
export function withPendingRows(form: ExtensionFormData, pending: PendingRows): ExtensionFormData {
  // Only headers are compared with the rows already there. A faulty new row leaves its list as it
  // was.
  const rowsOf = (kind: RowKind) =>
    findPairFault(pending[kind], kind === 'headers' ? form[kind] : [])
      ? form[kind]
      : [...form[kind], pending[kind]];
  return { ...form, envVars: rowsOf('envVars'), headers: rowsOf('headers') };
}

/**
 * Whole rows are compared as text, so their order and their isEdited flags count too.
 */
const connectionOf = (form: ExtensionFormData) =>
  JSON.stringify([
    form.type,
    form.type === 'stdio' ? form.cmd : form.endpoint,
    form.envVars,
    form.headers,
  ]);

/** Whether the extension would be reached in another way than before. */
export function hasOtherConnection(form: ExtensionFormData, initial: ExtensionFormData): boolean {
  return connectionOf(form) !== connectionOf(initial);
}

export function hasUnsavedChanges(
  form: ExtensionFormData,
  initial: ExtensionFormData,
  pending: PendingRows,
): boolean {
  return (
    (['name', 'description', 'timeout'] as const).some((field) => form[field] !== initial[field]) ||
    hasOtherConnection(form, initial) ||
    form.envVars.some((row) => row.isEdited) ||
    Object.values(pending).some(({ key, value }) => key.trim() || value.trim())
  );
}
