/*
 * Keeps two states apart: the preference the user chose, which may be `system`, and the theme it
 * resolves to at present. A preference can come from the stored settings, from another window or
 * from the setter, and each passes through `show`, which updates both. The resolved theme is then
 * applied to the page and used to build the styles handed out through the context.
 */
import {
  createContext,
  type ReactNode,
  useCallback,
  useContext,
  useEffect,
  useLayoutEffect,
  useMemo,
  useState,
} from 'react';
import {
  applyTheme,
  darkSchemeQuery,
  getSystemTheme,
  preferenceOf,
  readThemePreference,
  resolveTheme,
  saveThemePreference,
  themeChangeOf,
  type ThemePreference,
  themePreferenceAtStart,
} from './themePreference.ts';
import {
  buildMcpHostStyles,
  type McpHostStyles,
  type ThemeId,
  themeTokens,
  type ThemeVariant,
} from './themeTokens.ts';

interface ThemeContextValue {
  userThemePreference: ThemePreference;
  setUserThemePreference: (preference: ThemePreference) => void;
  resolvedThemeId: ThemeId;
  resolvedTheme: ThemeVariant;
  mcpHostStyles: McpHostStyles;
}

const ThemeContext = createContext<ThemeContextValue | null>(null);

export function useTheme(): ThemeContextValue {
  const value = useContext(ThemeContext);
  if (!value) throw new Error('useTheme must be used within a ThemeProvider');
  return value;
}

/** Holds the window's theme, in step with the settings, the system and the other windows. */
export function ThemeProvider({ children }: { children: ReactNode }) {
  // Light stands in until the stored settings arrive, and stays if reading them fails.
  const [userThemePreference, setPreference] = useState(() => themePreferenceAtStart() ?? 'light');
  const [resolvedThemeId, setResolvedThemeId] = useState(() => resolveTheme(userThemePreference));

  const show = useCallback((preference: ThemePreference) => {
    setPreference(preference);
    setResolvedThemeId(resolveTheme(preference));
  }, []);

  useEffect(() => {
    readThemePreference().then(show, (error: unknown) => {
      console.warn('[ThemeContext] Failed to load theme settings:', error);
    });
  }, [show]);

  useEffect(() => {
    // A fixed preference needs no listener; leaving `system` runs the cleanup, so a later change
    // of the system cannot override the choice.
    if (userThemePreference !== 'system') return;
    const query = matchMedia(darkSchemeQuery);
    const follow = () => setResolvedThemeId(getSystemTheme());
    // The system may have changed its theme since the preference was read.
    follow();
    query.addEventListener('change', follow);
    return () => query.removeEventListener('change', follow);
  }, [userThemePreference]);

  useEffect(
    () =>
      window.desktopBridge?.on('theme-changed', (_event, change) => {
        // The preference is resolved anew here, since `system` can mean another theme in this
        // window. It is saved but not broadcast, or windows would keep answering each other.
        const preference = preferenceOf(change);
        show(preference);
        void saveThemePreference(preference);
      }),
    [show],
  );

  // A layout effect runs before the browser paints, so no frame shows the new state in the old
  // theme.
  useLayoutEffect(() => applyTheme(resolvedThemeId), [resolvedThemeId]);

  const setUserThemePreference = useCallback(
    (preference: ThemePreference) => {
      show(preference);
      // Other windows are told once saving has succeeded; a rejected save sends nothing, though
      // this window already shows the choice.
      void saveThemePreference(preference).then(() =>
        window.desktopBridge?.broadcastThemeChange(themeChangeOf(preference)),
      );
    },
    [show],
  );

  const mcpHostStyles = useMemo(() => buildMcpHostStyles(resolvedThemeId), [resolvedThemeId]);
  // Memoized so that consumers do not render again when the provider renders with the same theme.
  const value = useMemo(
    () => ({
      userThemePreference,
      setUserThemePreference,
      resolvedThemeId,
      resolvedTheme: themeTokens[resolvedThemeId].variant,
      mcpHostStyles,
    }),
    [userThemePreference, setUserThemePreference, resolvedThemeId, mcpHostStyles],
  );
  return <ThemeContext value={value}>{children}</ThemeContext>;
}
