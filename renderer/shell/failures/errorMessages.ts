import { defineMessages } from '../i18n.ts';

export const errorBoundaryMessages = defineMessages({
  heading: { id: 'errorBoundary.heading', defaultMessage: 'Oops!' },
  errorWithVersion: {
    id: 'errorBoundary.errorWithVersion',
    defaultMessage: 'An error occurred in Nimbrel v{version}.',
  },
  errorGeneric: { id: 'errorBoundary.errorGeneric', defaultMessage: 'An error occurred.' },
  reload: { id: 'errorBoundary.reload', defaultMessage: 'Reload' },
  retry: { id: 'errorBoundary.retry', defaultMessage: 'Retry' },
});
