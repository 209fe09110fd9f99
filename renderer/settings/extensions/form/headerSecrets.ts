/**
 * An extension's record lies in the configuration, in every session and in each export of one. So a
 * header that carries a credential holds only `${NAME}` there, which the agent fills in from the
 * secret of that name. The form shows such a header as one masked row.
 */
import { isCredentialName } from '../../../../shared/secretPatterns.ts';
import { type ExtensionFormData, type ExtensionFormRow, SECRET_MASK } from './extensionForm.ts';

/** Such names are made here for one header each, unlike the variables that the user names. */
export const isHeaderSecret = (name: string): boolean => /^MCP_HEADER_[\dA-F]{8}$/.test(name);

const newSecretName = () => `MCP_HEADER_${crypto.randomUUID().slice(0, 8).toUpperCase()}`;
const referenceTo = (name: string) => `\${${name}}`;

export function maskHeaderSecrets(form: ExtensionFormData): ExtensionFormData {
  const names = form.envVars
    .filter((row) => !row.isEdited)
    .map(({ key }) => key)
    .filter(isHeaderSecret);
  const headers = form.headers.map((row) => {
    const storedAs = names.find((name) => row.value === referenceTo(name));
    return storedAs ? { ...row, value: SECRET_MASK, storedAs } : row;
  });
  const envVars = form.envVars.filter(({ key }) => !headers.some((row) => row.storedAs === key));
  return { ...form, headers, envVars };
}

function secretNameFor({ key, value, storedAs }: ExtensionFormRow): string | undefined {
  // The user's own variables are filled in only once, so a value that names one stays in place.
  if (!value || /\$\{\w+\}/.test(value)) return undefined;
  return storedAs ?? (isCredentialName(key) ? newSecretName() : undefined);
}

export function extractHeaderSecrets(form: ExtensionFormData): ExtensionFormData {
  if (form.type !== 'streamable_http') return form;
  const envVars = [...form.envVars];
  const headers = form.headers.map((row) => {
    const name = secretNameFor(row);
    if (!name) return row;
    envVars.push({ key: name, value: row.value, isEdited: row.isEdited || !row.storedAs });
    return { ...row, value: referenceTo(name) };
  });
  return { ...form, headers, envVars };
}
