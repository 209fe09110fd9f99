/*
 * Holds the texts for the custom headers of a provider form, each as a translation id with its
 * English default.
 */
import { defineMessages } from '../../../shell/i18n.ts';

/**
 * The names bothRequired, noSpaces and duplicate equal the faults that findPairFault returns for a
 * header, so keep both sides in step. The {name} in remove is a placeholder that must survive
 * translation.
 */
export const headerMessages = defineMessages({
  title: { id: 'customProviderForm.customHeaders', defaultMessage: 'Custom Headers' },
  description: {
    id: 'customProviderForm.customHeadersHint',
    defaultMessage:
      'Add custom HTTP headers to include in requests to the provider. Click the "+" button to add after filling both fields.',
  },
  name: {
    id: 'customProviderForm.headerNamePlaceholder',
    defaultMessage: 'Header name',
  },
  value: { id: 'customProviderForm.valuePlaceholder', defaultMessage: 'Value' },
  add: { id: 'customProviderForm.add', defaultMessage: 'Add' },
  remove: {
    id: 'customProviderForm.removeHeader',
    defaultMessage: 'Remove header {name}',
  },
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
