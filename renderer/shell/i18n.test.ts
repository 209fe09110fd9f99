/*
 * Checks how a language tag is split into a locale for formatting and a catalogue for texts, and
 * that a missing catalogue leaves English.
 */
import { expect, test, vi } from 'vitest';
import { detectLocale, loadMessages } from './i18n.ts';

test.each([
  ['de', 'de', 'de'],
  ['zh_SG', 'zh-CN', 'zh-CN'],
  ['zh-HK', 'zh-TW', 'zh-TW'],
  ['zh-Hans-TW', 'zh-CN', 'zh-CN'],
  ['ZH-tw', 'zh-TW', 'zh-TW'],
  ['pt-BR', 'pt-BR', 'pt'],
  ['es-419', 'es-419', 'es'],
  ['de@calendar=gregorian', 'de', 'de'],
  ['en_US@rg=gbzzzz', 'en-GB', 'en'],
  ['zh_CN@rg=twzzzz', 'zh-TW', 'zh-CN'],
  ['zh-Hant@rg=hkzzzz', 'zh-Hant-HK', 'zh-TW'],
  ['es@rg=419zzzz', 'es-419', 'es'],
  ['fr@rg=be', 'fr', 'fr'],
])('%s is formatted as %s with the texts of %s', (candidate, locale, messageLocale) => {
  // With `ja` as the preferred language, a candidate that failed to match would show up as
  // Japanese.
  expect(detectLocale(candidate, ['ja'])).toEqual({ locale, messageLocale });
});

test('the configured language comes first; a language we lack is passed over', () => {
  const first = (configured: string | undefined, ...preferred: string[]) =>
    detectLocale(configured, preferred).messageLocale;
  // `EN-us` is passed over because its language part is compared as written, in capitals. `pl`
  // leaves no candidate, so English remains.
  expect([
    first('ja', 'zh-CN'),
    first('', '', 'fr'),
    first('sv-SE', 'EN-us', 'ko'),
    first(undefined, 'pl'),
  ]).toEqual(['ja', 'fr', 'ko', 'en']);
});

test('a language without a catalogue shows English and says so', async () => {
  // Keeps the expected warning out of the test output while recording it.
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  expect(await loadMessages('xx')).toEqual({});
  expect(warn.mock.calls).toEqual([
    ['[i18n] No message catalog found for locale "xx", falling back to English.'],
  ]);
});
