/*
 * Checks the compiled catalogues against the texts that the sources declare. While the file loads,
 * the `defineMessages` tables are cut out of the source text and evaluated, which gives `declared`
 * and, by id, the English `defaults`. Each language but English is then compared with these: same
 * ids, same arguments and tags, proper plurals, names kept, and no text left in English by
 * mistake. The functions for faults return descriptions instead of throwing, so one run lists them
 * all.
 */
import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { runInNewContext } from 'node:vm';
import { type MessageFormatElement, parse, TYPE } from '@formatjs/icu-messageformat-parser';
import { createIntl } from 'react-intl';
import { describe, expect, test } from 'vitest';
import { type MessageCatalog, type MessageDescriptor, supportedLocales } from './i18n.ts';

const folder = join(import.meta.dirname, '..');

/** The object literals handed to `defineMessages` in a source text. */
function findTables(source: string): string[] {
  // The lookahead keeps the opening brace out of the match, so `start` points right at it.
  return [...source.matchAll(/\bdefineMessages(?:<[^(]*>)?\(\s*(?=\{)/g)].map((call) => {
    const start = call.index + call[0].length;
    // A table over several lines ends with `})` at the start of a line. An earlier `})` may belong
    // to a text such as `({count})`, so it only counts when no line break comes before it.
    const end = source.indexOf('\n})', start);
    const closing = source.indexOf('})', start);
    const isOneLine = !source.slice(start, closing).includes('\n');
    // `closing` stands on the brace, so one more character takes it in; `end` stands on the line
    // break before it, so it takes two.
    return source.slice(start, (isOneLine ? closing : end) + (isOneLine ? 1 : 2));
  });
}

function readDeclaredMessages(): { file: string; message: MessageDescriptor }[] {
  return globSync('**/*.{ts,tsx}', { cwd: folder })
    .filter((file) => !file.includes('.test.'))
    .flatMap((file) =>
      findTables(readFileSync(join(folder, file), 'utf8')).flatMap((table) => {
        // The parentheses make the braces an object rather than a block. The table runs without
        // its module's scope, so one that refers to a constant or an import throws here.
        const messages: Record<string, MessageDescriptor> = runInNewContext(`(${table})`);
        return Object.values(messages).map((message) => ({ file, message }));
      }),
    );
}

/** Every argument and tag of a text with its kind, wherever it stands: a plural is no plain argument. */
function partsIn(elements: readonly MessageFormatElement[]): string[] {
  // Goes down into plural branches and tags, so an argument used only inside them is found too.
  return elements.flatMap((element) => {
    switch (element.type) {
      case TYPE.literal:
      case TYPE.pound:
        return [];
      case TYPE.plural:
      case TYPE.select:
        // A select gets the same suffix as a plural; `show` relies on it to tell both from plain
        // arguments.
        return [
          `${element.value}:plural`,
          ...Object.values(element.options).flatMap((option) => partsIn(option.value)),
        ];
      case TYPE.tag:
        return [`<${element.value}>`, ...partsIn(element.children)];
      default:
        return [element.value];
    }
  });
}

/** A plain argument may stand once in each branch of a plural, a tag only as often as in English. */
function shapeOf(text: string): string {
  // Arguments are counted once and tags each time: `<b>{n}</b> of {n}` has the shape `<b> n`.
  // Sorting lets a translation change the word order.
  const parts = partsIn(parse(text));
  const tags = parts.filter((part) => part.startsWith('<'));
  return [...new Set(parts.filter((part) => !part.startsWith('<'))), ...tags].sort().join(' ');
}

/** The text as a window shows it: arguments by name, a plural for `count`. */
function show(locale: string, text: string, count: number): string {
  const values = Object.fromEntries(
    partsIn(parse(text)).map((part) => {
      // The tag itself vanishes and its content stays, as only the words matter here.
      if (part.startsWith('<')) return [part.slice(1, -1), (inner: string[]) => inner.join('')];
      const [name, isPlural] = part.split(':');
      return [name!, isPlural ? count : `<${name}>`];
    }),
  );
  const intl = createIntl({ locale, messages: { text } });
  return String(intl.formatMessage({ id: 'text' }, values));
}

function readCatalogue(locale: string): MessageCatalog {
  return JSON.parse(readFileSync(join(import.meta.dirname, `compiled/${locale}.json`), 'utf8'));
}

const declared = readDeclaredMessages();
/**
 * Runs of white space become one space, so a line break within a declared text makes no
 * difference. Of a repeated id the last text stays; the test at the end reports ids whose texts
 * differ.
 */
const defaults = new Map(
  declared.map(({ message }) => [message.id, message.defaultMessage.replaceAll(/\s+/g, ' ')]),
);

/** Only the Chinese catalogues have them: other languages show the English. */
const CHINESE_ONLY = new Set(['markdownContent.plainText', 'markdownContent.wrapCode']);

/** Sentences that some languages show in English, and examples that are the same everywhere. */
const ENGLISH_ANYWHERE = new Set([
  'appsView.deleteConfirm',
  'appsView.retiredChatApp',
  'appsView.retiredChatAppDetail',
  'customProviderForm.modelsPlaceholder',
  'dirSwitcher.enterPathInvalid',
  'dirSwitcher.enterPathPlaceholder',
  'extensionConfigFields.commandPlaceholder',
  'extensionInfoFields.typeStandardIo',
  'extensionInstallModal.policyErrorMessage',
  'extensionInstallModal.policyErrorTitle',
  'externalBackendSection.certFingerprintPlaceholder',
  'externalBackendSection.fingerprintRequiresHttps',
  'externalBackendSection.serverUrlHelp',
  'externalBackendSection.title',
  'externalBackendSection.urlBaseError',
  'liveVoice.connecting',
  'liveVoice.emptyComposerRequired',
  'liveVoice.error',
  'liveVoice.live',
  'liveVoice.returnToActive',
  'liveVoice.stopping',
  'localInferenceSettings.evictFromMemory',
  'localInferenceSettings.loadedInMemory',
  'mcpAppRenderer.pictureInPicture',
  'modelSettingsPanel.etaLearningRate',
  'parameterInput.optionsPlaceholder',
  'securityToggle.enableCommandInjection',
  'securityToggle.enablePromptInjectionMl',
  'sessions.scheduledJobsCount',
  'toolApprovalButtons.staleApprovalRequest',
]);

/**
 * A single letter of the script is enough, since names and code may stay in Latin letters.
 */
const OWN_SCRIPT: Record<string, RegExp> = {
  hi: /\p{Script=Devanagari}/u,
  ja: /\p{Script=Hiragana}|\p{Script=Katakana}|\p{Script=Han}/u,
  ko: /\p{Script=Hangul}/u,
  ru: /\p{Script=Cyrillic}/u,
};

/** Names that no language translates. */
const FIXED =
  /Orvane|NIMBREL_\w+|\{\{\w+\}\}|https?:\/\/\w\S*|\.nimbrel\w+|[\w-]+\.(?:md|yaml|cpp)\b|(?<= )~?(?:\/[\w.-]+)+\/?/g;

/** The words that are no arguments, addresses or paths. */
const wordCount = (text: string) =>
  text.replaceAll(/\{[^{}]*\}|\S*\/\S*/g, ' ').match(/\p{L}{2,}/gu)?.length ?? 0;

function faultsOfPlurals(locale: string, id: string, text: string): string[] {
  const known = new Set(new Intl.PluralRules(locale).resolvedOptions().pluralCategories);
  return parse(text).flatMap((element) => {
    if (element.type !== TYPE.plural) return [];
    const branches = Object.keys(element.options);
    // `one` passes even where the language has no such form, as in Japanese, which knows only
    // `other`. An exact branch such as `=0` is no plural category and is reported.
    const strange = branches.filter((branch) => branch !== 'one' && !known.has(branch as 'one'));
    // "job(s)" stays English in some languages, with the two forms that English has.
    const needed = locale === 'ru' && id !== 'sessions.scheduledJobsCount' ? ['few', 'many'] : [];
    // A Russian text with just `one` and `other` is reported twice, for `few` and for `many`.
    const missing = ['other', ...needed].filter((branch) => !branches.includes(branch));
    return [...strange, ...missing].map((branch) => `plural "${branch}"`);
  });
}

/**
 * Expects an id found in `defaults`; the caller sees to that.
 */
function faultsOfText(locale: string, id: string, text: string): string[] {
  const english = defaults.get(id)!;
  // Comes first and stands alone, as the checks below fill in both texts and need the same
  // arguments in each.
  if (shapeOf(text) !== shapeOf(english)) return ['other arguments or tags than in English'];
  const faults = faultsOfPlurals(locale, id, text);
  // The Chinese texts are worded freely: not each of them names the product, and one has lines.
  if (locale.startsWith('zh-')) return faults;
  // Names are looked for in the finished text, after ICU quoting is resolved and a branch chosen.
  // The count 5 picks `other` in English and `many` in Russian.
  const fixed = show('en', english, 5).match(FIXED) ?? [];
  const shown = show(locale, text, 5);
  faults.push(...fixed.filter((name) => !shown.includes(name)).map((name) => `lost "${name}"`));
  // Allows single spaces between words and none at the ends; a double space or a line break is a
  // fault.
  if (!/^\S+(?: \S+)*$/.test(text) || text !== text.normalize('NFC')) faults.push('spacing');
  const mayBeEnglish =
    ENGLISH_ANYWHERE.has(id) || (locale === 'ko' && id.startsWith('cronPicker.'));
  // One or two words may well be the same in both languages.
  if (mayBeEnglish || wordCount(english) < 3) return faults;
  // A language without an entry in `OWN_SCRIPT` gives undefined here, not false, and is only
  // compared with the English.
  if (text === english || OWN_SCRIPT[locale]?.test(text) === false) faults.push('English');
  const hasHan = /\p{Script=Han}/u.test(text);
  if (hasHan && locale !== 'ja') faults.push('Chinese characters');
  return faults;
}

describe.each([...supportedLocales].filter((locale) => locale !== 'en'))('%s', (locale) => {
  test('has the texts that the screens declare, in order, and no others', () => {
    const ids = [...defaults.keys()].filter(
      (id) => locale.startsWith('zh-') || !CHINESE_ONLY.has(id),
    );
    // The order counts too: a catalogue has to be sorted by id in the way `sort` does it.
    expect(Object.keys(readCatalogue(locale))).toEqual(ids.sort());
  });

  test('says with each text what the English says it with', () => {
    // Ids that no screen declares are passed over, since the test above reports them.
    const faults = Object.entries(readCatalogue(locale)).flatMap(([id, text]) =>
      defaults.has(id)
        ? faultsOfText(locale, id, text).map((fault) => `${id}: ${fault}: ${text}`)
        : [],
    );
    expect(faults).toEqual([]);
  });

  test('names a control in a hint as it is labelled', () => {
    const texts = readCatalogue(locale);
    const labelsIn = {
      'userMessage.editInPlaceDescription': ['userMessage.editInPlace', 'userMessage.forkSession'],
      'scheduleDetailView.pausedWarning': ['scheduleDetailView.runScheduleNow'],
      'switchModelModal.checkProviderConfig': [
        'settingsView.title',
        'settingsView.tabModels',
        'modelSettingsButtons.configureProviders',
      ],
      'switchModelModal.localModelsDescription': ['settingsView.tabLocalInference'],
    };
    for (const [hint, labels] of Object.entries(labelsIn)) {
      // The label must stand in the hint letter for letter, so an inflected form of it fails.
      for (const label of labels) expect(texts[hint]).toContain(texts[label]);
    }
  });
});

test('an id means one text', () => {
  const texts = new Map<string, string>();
  const faults = declared.flatMap(({ file, message: { id, defaultMessage } }) => {
    // The first declaration found sets the text. Repeating an id with the very same text is
    // allowed.
    const known = texts.get(id) ?? defaultMessage;
    texts.set(id, known);
    return known === defaultMessage ? [] : [`${id} (${file})`];
  });
  expect(faults).toEqual([]);
  // Should the search for tables find next to nothing, the list of faults would be empty as well;
  // this keeps that from passing.
  expect(texts.size).toBeGreaterThan(40);
});
