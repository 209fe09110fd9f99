import type { ComponentProps } from 'react';
import { type IntlProvider, ReactIntlErrorCode } from 'react-intl';
import { locale, messageLocale } from '../i18n.ts';

type ErrorHandler = NonNullable<ComponentProps<typeof IntlProvider>['onError']>;

let hasWarned = false;

/**
 * A language without a catalogue of its own says so once. Any other text that is missing shows its
 * English default.
 */
export const reportMessageError: ErrorHandler = (error) => {
  const isMissing = error.code === ReactIntlErrorCode.MISSING_TRANSLATION;
  if (!isMissing || locale === messageLocale) {
    console.error(error);
    return;
  }
  if (hasWarned) return;
  hasWarned = true;
  console.warn(
    `[i18n] Locale "${locale}" has no translations; falling back to "${messageLocale}".`,
  );
};
