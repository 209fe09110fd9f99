/*
 * Draws one button for each theme preference and marks the current one as pressed. It holds no
 * state: a click hands the value to the theme provider, whose new context value renders the
 * buttons again. It has to be rendered inside a `ThemeProvider`, because `useTheme` throws without
 * one.
 */
import { Monitor, Moon, Sparkles, Sun } from 'lucide-react';
import { classes } from '../classes.ts';
import { defineMessages, useIntl } from '../i18n.ts';
import { useTheme } from './ThemeProvider.tsx';
import { Button } from '../ui/Button.tsx';

const themeSelectorMessages = defineMessages({
  theme: { id: 'themeSelector.theme', defaultMessage: 'Theme' },
  light: { id: 'themeSelector.light', defaultMessage: 'Light' },
  dark: { id: 'themeSelector.dark', defaultMessage: 'Dark' },
  aura: { id: 'themeSelector.aura', defaultMessage: 'Aura' },
  system: { id: 'themeSelector.system', defaultMessage: 'System' },
});

/**
 * Each value is at once the preference passed to the provider, the key of its label in
 * `themeSelectorMessages` and the start of the button's test id, so renaming one touches all
 * three. `as const` keeps the literal types which that lookup relies on.
 */
const choices = [
  { value: 'light', Icon: Sun },
  { value: 'dark', Icon: Moon },
  { value: 'aura', Icon: Sparkles },
  { value: 'system', Icon: Monitor },
] as const;

interface ThemeSelectorProps {
  className?: string;
  /**
   * Leaves out the visible title only; the fieldset still carries it as its accessible name.
   */
  hideTitle?: boolean;
  /** One row instead of a grid with space around it. */
  horizontal?: boolean;
}

export function ThemeSelector({
  className,
  hideTitle = false,
  horizontal = false,
}: ThemeSelectorProps) {
  const { formatMessage } = useIntl();
  const { userThemePreference, setUserThemePreference } = useTheme();
  return (
    <div className={classes(!horizontal && 'px-3 py-2', className)}>
      {!hideTitle && (
        <div className="mb-2 text-xs text-text-secondary">
          {formatMessage(themeSelectorMessages.theme)}
        </div>
      )}
      <fieldset
        aria-label={formatMessage(themeSelectorMessages.theme)}
        className={classes('gap-2', horizontal ? 'flex flex-wrap' : 'grid grid-cols-4')}
      >
        {choices.map(({ value, Icon }) => {
          // Compares with the preference, not with the resolved theme: when `system` is chosen and
          // dark is drawn, System is pressed and Dark is not.
          const chosen = value === userThemePreference;
          return (
            <Button
              key={value}
              data-testid={`${value}-mode-button`}
              variant="ghost"
              size="sm"
              aria-pressed={chosen}
              onClick={() => setUserThemePreference(value)}
              className={classes(
                'min-w-[84px] flex-1 px-1.5',
                chosen
                  ? 'border-border-inverse bg-background-inverse text-text-inverse hover:bg-background-inverse hover:text-text-inverse'
                  : 'border-border-primary text-text-secondary',
              )}
            >
              <Icon aria-hidden />
              {formatMessage(themeSelectorMessages[value])}
            </Button>
          );
        })}
      </fieldset>
    </div>
  );
}
