/*
 * Lets the user choose the display language from a menu. The texts of a running window are fixed,
 * so a choice takes effect by a reload: `choose` saves the setting, asks whether unsaved edits may
 * go, moves to this settings tab and reloads. If the answer is no, the former setting is written
 * back. The menu offers only languages that have texts, besides the system default and the current
 * choice.
 */
import { Check, ChevronDown } from 'lucide-react';
import { useNavigate } from 'react-router';
import { supportedLanguages } from '../../../shared/settings.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import {
  defineMessages,
  detectLocale,
  hasTexts,
  messageLocale,
  useIntl,
} from '../../shell/i18n.ts';
import { Button } from '../../shell/ui/Button.tsx';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuTrigger,
} from '../../shell/ui/DropdownMenu.tsx';
import { SettingsCard } from '../../shell/ui/SettingRow.tsx';
import { useAppSetting } from '../useAppSetting.ts';

const messages = defineMessages({
  title: { id: 'settings.language.title', defaultMessage: 'Language' },
  description: {
    id: 'settings.language.description',
    defaultMessage: 'Choose the display language for Orvane',
  },
});

/**
 * The keys are the values of the setting, so each supported language needs an entry here. The key
 * `id` is the code for Indonesian and not a message id.
 */
const languageLabels = defineMessages({
  system: { id: 'settings.language.systemDefault', defaultMessage: 'System Default' },
  en: { id: 'settings.language.english', defaultMessage: 'English' },
  es: { id: 'settings.language.spanish', defaultMessage: 'Spanish' },
  fr: { id: 'settings.language.french', defaultMessage: 'French' },
  de: { id: 'settings.language.german', defaultMessage: 'German' },
  it: { id: 'settings.language.italian', defaultMessage: 'Italian' },
  pt: { id: 'settings.language.portuguese', defaultMessage: 'Portuguese' },
  nl: { id: 'settings.language.dutch', defaultMessage: 'Dutch' },
  id: { id: 'settings.language.indonesian', defaultMessage: 'Indonesian' },
  ms: { id: 'settings.language.malay', defaultMessage: 'Malay' },
  vi: { id: 'settings.language.vietnamese', defaultMessage: 'Vietnamese' },
  hi: { id: 'settings.language.hindi', defaultMessage: 'Hindi' },
  ja: { id: 'settings.language.japanese', defaultMessage: 'Japanese' },
  ko: { id: 'settings.language.korean', defaultMessage: 'Korean' },
  ru: { id: 'settings.language.russian', defaultMessage: 'Russian' },
  tr: { id: 'settings.language.turkish', defaultMessage: 'Turkish' },
  'zh-CN': { id: 'settings.language.zhCN', defaultMessage: 'Chinese (Simplified)' },
  'zh-TW': { id: 'settings.language.zhTW', defaultMessage: 'Chinese (Traditional)' },
});

/** Everybody finds their language by these names, whichever the window speaks now. */
const ownNames = {
  en: 'English',
  es: 'Español',
  fr: 'Français',
  de: 'Deutsch',
  it: 'Italiano',
  pt: 'Português',
  nl: 'Nederlands',
  id: 'Bahasa Indonesia',
  ms: 'Bahasa Melayu',
  vi: 'Tiếng Việt',
  hi: 'हिन्दी',
  ja: '日本語',
  ko: '한국어',
  ru: 'Русский',
  tr: 'Türkçe',
  'zh-CN': '简体中文',
  'zh-TW': '繁體中文',
};

/**
 * Shows a language by its own name, followed by its name in the window's language. In an English
 * window German reads "Deutsch German", while English appears once, as both names are the same.
 */
function LanguageName({ language }: { language: keyof typeof languageLabels }) {
  const label = useIntl().formatMessage(languageLabels[language]);
  // The system default is no language and has no entry in `ownNames`; this return also narrows the
  // type for the lookup below.
  if (language === 'system') return label;
  const ownName = ownNames[language];
  // The `lang` attribute tells screen readers how to pronounce the name and helps the browser pick
  // fitting glyphs, which matters for Chinese and Japanese.
  return (
    <>
      <span lang={language}>{ownName}</span>
      {label !== ownName && <span className="text-text-tertiary">{label}</span>}
    </>
  );
}

export function LanguageCard() {
  const { formatMessage } = useIntl();
  const navigate = useNavigate();
  const [stored, save] = useAppSetting('language');
  // A stored value that is not supported, or one not read yet, counts as the system default.
  const current = supportedLanguages.find((language) => language === stored) ?? 'system';
  // The current choice stays on offer even without texts, or the menu would have no item to mark
  // as chosen.
  const offered = supportedLanguages.filter(
    (language) => language === 'system' || language === current || hasTexts(language),
  );

  const choose = async (language: string) => {
    // Another window may have chosen what this one does not show yet.
    const isShown = detectLocale(language, navigator.languages).messageLocale === messageLocale;
    // Choosing the stored language again does nothing if the window already shows it. Suppose
    // another window has saved `de` while this one still speaks English: choosing `de` here goes
    // on to the reload. A save that fails also ends here, before anyone is asked about edits.
    if ((language === stored && isShown) || !(await save(language))) return;
    // Asked after the save, because the reload is what would lose the edits. `stored` still holds
    // the value from before the choice, as it belongs to the render in which the item was clicked,
    // so it can be used to go back.
    if (!(await desktopBridge.mayDiscardEdits())) {
      // The window stays as it is, and the setting says so.
      await save(stored ?? 'system');
      return;
    }
    // The window comes back on this tab.
    await navigate('/settings?section=app', { replace: true });
    // Comes after the awaited navigation, so that the reload finds the new address in place.
    // `replace` above keeps the detour out of the history.
    desktopBridge.reloadApp();
  };

  // The menu is left out until the setting has been read, since `current` would show the system
  // default until then.
  return (
    <SettingsCard
      title={formatMessage(messages.title)}
      description={formatMessage(messages.description)}
      action={
        stored !== undefined && (
          <DropdownMenu>
            <DropdownMenuTrigger render={<Button variant="outline" size="sm" />}>
              {formatMessage(languageLabels[current])}
              <ChevronDown className="size-3.5" aria-hidden />
            </DropdownMenuTrigger>
            <DropdownMenuContent align="end">
              <DropdownMenuRadioGroup
                value={current}
                onValueChange={(language: string) => void choose(language)}
              >
                {offered.map((language) => (
                  <DropdownMenuRadioItem
                    key={language}
                    value={language}
                    indicator={<Check aria-hidden />}
                  >
                    <LanguageName language={language} />
                  </DropdownMenuRadioItem>
                ))}
              </DropdownMenuRadioGroup>
            </DropdownMenuContent>
          </DropdownMenu>
        )
      }
    />
  );
}
