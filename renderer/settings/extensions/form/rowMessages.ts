/*
 * Holds the texts for the two row sections of the extension form, one set for environment
 * variables and one for request headers. Both sets are built from the shared texts plus their own
 * and end up with the same keys, so a section can be drawn from either without asking which one it
 * has.
 */
import { defineMessages } from '../../../shell/i18n.ts';

/**
 * The duplicate text speaks of a header, although both sets carry it.
 */
const common = defineMessages({
  remove: { id: 'extensionRows.remove', defaultMessage: 'Remove {name}' },
  duplicate: {
    id: 'headersSection.duplicateHeader',
    defaultMessage: 'A header with this name already exists',
  },
});

/**
 * A key added here belongs in headers below as well, or the two sets no longer have the same
 * shape.
 */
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
 * The keys are the two row kinds. The shared texts are spread first, so a section's own text of
 * the same key would win.
 */
export const rowMessages = {
  envVars: { ...common, ...envVars },
  headers: { ...common, ...headers },
};
