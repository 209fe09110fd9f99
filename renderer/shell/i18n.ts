import { createIntl } from 'react-intl';
import { supportedLanguages } from '../../shared/settings.ts';

export { useIntl } from 'react-intl';

export const supportedLocales: ReadonlySet<string> = new Set(
  supportedLanguages.filter((language) => language !== 'system'),
);

export interface MessageDescriptor {
  id: string;
  /** The English text, shown whenever the catalogue has none for the id. */
  defaultMessage: string;
}

export type MessageCatalog = Record<string, string>;

interface DetectedLocale {
  /** The tag that numbers, dates and plurals follow. */
  locale: string;
  /** The catalogue: always one of `supportedLocales`. */
  messageLocale: string;
}

const ENGLISH: DetectedLocale = { locale: 'en', messageLocale: 'en' };

const catalogues = import.meta.glob<{ default: MessageCatalog }>('./compiled/*.json');

export const hasTexts = (language: string): boolean =>
  language === 'en' || `./compiled/${language}.json` in catalogues;

/** Declares a view's texts: a table from a short key to an id with its English text. */
export function defineMessages<const Key extends string>(
  messages: Record<Key, MessageDescriptor>,
): Record<Key, MessageDescriptor> {
  return messages;
}

function normalizeChineseLocale(tag: string): string {
  const lower = tag.toLowerCase();
  if (/^zh-(hant|tw|hk|mo)(-|$)/.test(lower)) return 'zh-TW';
  return lower === 'zh' || lower.startsWith('zh-') ? 'zh-CN' : tag;
}

/** Applies a region given as "@rg=gbzzzz", the form in which Unix locales carry it. */
function applyRegionOverride(candidate: string): string {
  const tag = candidate.replaceAll('_', '-');
  const at = tag.indexOf('@');
  if (at < 0) return tag;
  const base = tag.slice(0, at);
  const region = /(?:^|;)rg=([a-z]{2}|\d{3})zzzz(?:;|$)/i.exec(tag.slice(at + 1))?.[1];
  if (!region) return base;
  try {
    return new Intl.Locale(base, { region: region.toUpperCase() }).toString();
  } catch {
    return base;
  }
}

function canonicalTag(tag: string): string | undefined {
  try {
    return Intl.getCanonicalLocales(tag)[0];
  } catch {
    return undefined;
  }
}

function matchLocale(candidate: string): DetectedLocale | undefined {
  const normalized = normalizeChineseLocale(candidate.replaceAll('_', '-').split('@')[0]!);
  const known = supportedLocales.has(normalized);
  if (known && !candidate.includes('@')) return { locale: normalized, messageLocale: normalized };
  const language = known ? normalized : normalized.split('-')[0]!;
  if (!supportedLocales.has(language)) return undefined;
  return {
    locale: canonicalTag(applyRegionOverride(candidate)) ?? language,
    messageLocale: language,
  };
}

/** The first candidate in a language we have; the configured one comes before the preferred. */
export function detectLocale(configured: unknown, preferred: readonly string[]): DetectedLocale {
  const candidates = typeof configured === 'string' ? [configured, ...preferred] : preferred;
  for (const candidate of candidates) {
    const match = candidate ? matchLocale(candidate) : undefined;
    if (match) return match;
  }
  return ENGLISH;
}

// Some texts are also worked out where there is no window, or none opened by the core.
const page = typeof window === 'undefined' ? undefined : window;

export const { locale, messageLocale } = detectLocale(
  page?.appConfig?.get('NIMBREL_LOCALE'),
  page?.navigator.languages ?? [],
);

const createTexts = (messages: MessageCatalog) =>
  createIntl({ locale, defaultLocale: 'en', messages, onError: () => undefined });
let texts: ReturnType<typeof createTexts> | undefined;

/** The text for code that draws nothing; views have `useIntl`. */
export const formatText = (
  message: MessageDescriptor,
  values?: Record<string, string | number>,
): string => (texts ??= createTexts({})).formatMessage(message, values);

/** Fetches one language's texts. Without them every text is English; this never fails. */
export async function loadMessages(language: string): Promise<MessageCatalog> {
  if (language === 'en') return {};
  try {
    const load = catalogues[`./compiled/${language}.json`];
    if (load) {
      const messages = (await load()).default;
      if (language === messageLocale) texts = createTexts(messages);
      return messages;
    }
  } catch {
    // A piece that cannot be fetched counts as a missing one.
  }
  console.warn(
    `[i18n] No message catalog found for locale "${language}", falling back to English.`,
  );
  return {};
}
