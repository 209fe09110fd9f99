/*
 * Holds the CSS custom properties of the three themes and hands them out in two ways:
 * applyThemeTokens writes one set onto the root element, and buildMcpHostStyles returns a set as
 * plain data for hosted apps. A set is the shared base with the theme's own values spread over it,
 * so the later spread wins. Both functions check the id with isThemeId and fall back to light. The
 * three colour tables must list the same names, because the code that reads them relies on it and
 * the Tokens type does not enforce it.
 */
import { themeGrounds } from '../../../shared/themeGrounds.ts';

export type ThemeId = 'light' | 'dark' | 'aura';
/**
 * What a theme counts as where just light or dark is known, such as the root class and
 * color-scheme; 'aura' counts as dark.
 */
export type ThemeVariant = 'light' | 'dark';
/**
 * Names are plain strings, so a misspelt or forgotten token passes the type check.
 */
type Tokens = Readonly<Record<string, string>>;

interface ThemeDefinition {
  variant: ThemeVariant;
  tokens: Tokens;
}

/** What a hosted app gets to look like the window around it. */
export interface McpHostStyles {
  variables: Record<string, string>;
  css: { fonts: string };
}

/**
 * The tokens without colour. Light and dark take them as they are; aura replaces the two font
 * stacks.
 */
const baseThemeTokens: Tokens = {
  '--font-sans':
    '"Segoe UI Variable Text", "Segoe UI", -apple-system, "PingFang SC", "HarmonyOS Sans SC", "Microsoft YaHei UI", "Microsoft YaHei", "Noto Sans", "Noto Sans CJK SC", "Source Han Sans SC", system-ui, sans-serif',
  '--font-mono':
    '"SF Mono", "Cascadia Mono", Consolas, Menlo, "Noto Sans Mono", "DejaVu Sans Mono", "PingFang SC", "Microsoft YaHei UI", "Noto Sans CJK SC", monospace',
  '--font-weight-normal': '400',
  '--font-weight-medium': '500',
  '--font-weight-semibold': '600',
  '--font-weight-bold': '700',
  '--font-text-xs-size': '12px',
  '--font-text-xs-line-height': '18px',
  '--font-text-sm-size': '13px',
  '--font-text-sm-line-height': '20px',
  '--font-text-md-size': '14px',
  '--font-text-md-line-height': '22px',
  '--font-text-lg-size': '16px',
  '--font-text-lg-line-height': '26px',
  '--font-heading-xs-size': '14px',
  '--font-heading-xs-line-height': '22px',
  '--font-heading-sm-size': '16px',
  '--font-heading-sm-line-height': '24px',
  '--font-heading-md-size': '18px',
  '--font-heading-md-line-height': '28px',
  '--font-heading-lg-size': '20px',
  '--font-heading-lg-line-height': '30px',
  '--font-heading-xl-size': '24px',
  '--font-heading-xl-line-height': '34px',
  '--font-heading-2xl-size': '32px',
  '--font-heading-2xl-line-height': '44px',
  '--font-heading-3xl-size': '42px',
  '--font-heading-3xl-line-height': '56px',
  '--border-radius-xs': '2px',
  '--border-radius-sm': '4px',
  '--border-radius-md': '6px',
  '--border-radius-lg': '10px',
  '--border-radius-xl': '16px',
  '--border-radius-full': '9999px',
  '--border-width-regular': '1px',
};

/**
 * One monospaced stack that aura uses for both its sans and its mono token.
 */
const auraFont =
  'ui-monospace, "SF Mono", "Cascadia Mono", Consolas, Menlo, "Noto Sans Mono", "DejaVu Sans Mono", "PingFang SC", "Microsoft YaHei UI", "Noto Sans CJK SC", monospace';

// Every text colour reaches 4.5:1 on the three backgrounds of its theme.
const lightColors: Tokens = {
  '--color-background-primary': themeGrounds.light,
  '--color-background-secondary': '#f5f7fa',
  '--color-background-tertiary': '#e6ebf1',
  '--color-background-inverse': '#222832',
  '--color-background-ghost': 'transparent',
  '--color-background-info': '#1c60a6',
  '--color-background-danger': '#b41b39',
  '--color-background-success': '#146d48',
  '--color-background-warning': '#875306',
  '--color-background-disabled': '#edf0f5',
  '--color-text-primary': '#222832',
  '--color-text-secondary': '#48505d',
  '--color-text-tertiary': '#5c6573',
  '--color-text-inverse': '#ffffff',
  '--color-text-ghost': '#48505d',
  '--color-text-info': '#1c60a6',
  '--color-text-danger': '#b41b39',
  '--color-text-success': '#146d48',
  '--color-text-warning': '#875306',
  '--color-text-disabled': '#989fa9',
  '--color-border-primary': '#dbe0e7',
  '--color-border-secondary': '#c6cdd6',
  '--color-border-tertiary': '#87909d',
  '--color-border-inverse': '#222832',
  '--color-border-ghost': 'transparent',
  '--color-border-info': '#1c60a6',
  '--color-border-danger': '#b41b39',
  '--color-border-success': '#146d48',
  '--color-border-warning': '#875306',
  '--color-border-disabled': '#e4e8ed',
  '--color-ring-primary': '#3d485b',
  '--color-ring-secondary': '#758193',
  '--color-ring-inverse': '#ffffff',
  '--color-ring-info': '#1c60a6',
  '--color-ring-danger': '#b41b39',
  '--color-ring-success': '#146d48',
  '--color-ring-warning': '#875306',
  '--shadow-hairline': '0 0 0 1px rgb(0 0 0 / 0.06)',
  '--shadow-sm': '0 1px 2px rgb(0 0 0 / 0.05)',
  '--shadow-md': '0 4px 12px -2px rgb(0 0 0 / 0.08), 0 1px 3px rgb(0 0 0 / 0.05)',
  '--shadow-lg': '0 16px 40px -8px rgb(0 0 0 / 0.16), 0 4px 12px rgb(0 0 0 / 0.06)',
};

/**
 * Repeats the names of lightColors. The inverse pair swaps its roles: here a light ground
 * (#e4e6ea) goes with dark text (#131518). As in the other two tables, info, danger, success and
 * warning have one value across background, text, border and ring, so changing one means changing
 * four to keep them alike.
 */
const darkColors: Tokens = {
  '--color-background-primary': themeGrounds.dark,
  '--color-background-secondary': '#1d1f23',
  '--color-background-tertiary': '#2b2e33',
  '--color-background-inverse': '#e4e6ea',
  '--color-background-ghost': 'transparent',
  '--color-background-info': '#7fb6ee',
  '--color-background-danger': '#f47a7d',
  '--color-background-success': '#70ca9c',
  '--color-background-warning': '#e8b86b',
  '--color-background-disabled': '#212327',
  '--color-text-primary': '#dde0e4',
  '--color-text-secondary': '#afb3ba',
  '--color-text-tertiary': '#979ca4',
  '--color-text-inverse': '#131518',
  '--color-text-ghost': '#afb3ba',
  '--color-text-info': '#7fb6ee',
  '--color-text-danger': '#f47a7d',
  '--color-text-success': '#70ca9c',
  '--color-text-warning': '#e8b86b',
  '--color-text-disabled': '#5f636a',
  '--color-border-primary': '#2f3237',
  '--color-border-secondary': '#40444b',
  '--color-border-tertiary': '#71767f',
  '--color-border-inverse': '#e4e6ea',
  '--color-border-ghost': 'transparent',
  '--color-border-info': '#7fb6ee',
  '--color-border-danger': '#f47a7d',
  '--color-border-success': '#70ca9c',
  '--color-border-warning': '#e8b86b',
  '--color-border-disabled': '#282a2f',
  '--color-ring-primary': '#bdc4d1',
  '--color-ring-secondary': '#7a818d',
  '--color-ring-inverse': '#131518',
  '--color-ring-info': '#7fb6ee',
  '--color-ring-danger': '#f47a7d',
  '--color-ring-success': '#70ca9c',
  '--color-ring-warning': '#e8b86b',
  '--shadow-hairline': '0 0 0 1px rgb(0 0 0 / 0.4)',
  '--shadow-sm': '0 1px 2px rgb(0 0 0 / 0.35)',
  '--shadow-md': '0 4px 12px -2px rgb(0 0 0 / 0.5), 0 1px 3px rgb(0 0 0 / 0.35)',
  '--shadow-lg': '0 16px 40px -8px rgb(0 0 0 / 0.7), 0 4px 12px rgb(0 0 0 / 0.4)',
};

/**
 * The shadows equal those of darkColors, so a change to one table's shadows has to be repeated in
 * the other if they are to stay alike.
 */
const auraColors: Tokens = {
  '--color-background-primary': themeGrounds.aura,
  '--color-background-secondary': '#1f1c2e',
  '--color-background-tertiary': '#2f2b44',
  '--color-background-inverse': '#b79ef8',
  '--color-background-ghost': 'transparent',
  '--color-background-info': '#6ce1f8',
  '--color-background-danger': '#fa7c8f',
  '--color-background-success': '#84f1c4',
  '--color-background-warning': '#fdc28e',
  '--color-background-disabled': '#242132',
  '--color-text-primary': '#e7e4f0',
  '--color-text-secondary': '#bab5ce',
  '--color-text-tertiary': '#a39cbb',
  '--color-text-inverse': '#151321',
  '--color-text-ghost': '#bab5ce',
  '--color-text-info': '#6ce1f8',
  '--color-text-danger': '#fa7c8f',
  '--color-text-success': '#84f1c4',
  '--color-text-warning': '#fdc28e',
  '--color-text-disabled': '#6a657e',
  '--color-border-primary': '#36314b',
  '--color-border-secondary': '#494465',
  '--color-border-tertiary': '#7e759f',
  '--color-border-inverse': '#b79ef8',
  '--color-border-ghost': 'transparent',
  '--color-border-info': '#6ce1f8',
  '--color-border-danger': '#fa7c8f',
  '--color-border-success': '#84f1c4',
  '--color-border-warning': '#fdc28e',
  '--color-border-disabled': '#2c283d',
  '--color-ring-primary': '#cab7ff',
  '--color-ring-secondary': '#8a7cb1',
  '--color-ring-inverse': '#151321',
  '--color-ring-info': '#6ce1f8',
  '--color-ring-danger': '#fa7c8f',
  '--color-ring-success': '#84f1c4',
  '--color-ring-warning': '#fdc28e',
  '--shadow-hairline': '0 0 0 1px rgb(0 0 0 / 0.4)',
  '--shadow-sm': '0 1px 2px rgb(0 0 0 / 0.35)',
  '--shadow-md': '0 4px 12px -2px rgb(0 0 0 / 0.5), 0 1px 3px rgb(0 0 0 / 0.35)',
  '--shadow-lg': '0 16px 40px -8px rgb(0 0 0 / 0.7), 0 4px 12px rgb(0 0 0 / 0.4)',
};

/**
 * Order matters in the spreads: aura's fonts must come after the base, or the base stacks would
 * win. The keys of this object are also what isThemeId accepts, so a new theme becomes valid by
 * being added here and to ThemeId.
 */
export const themeTokens: Readonly<Record<ThemeId, ThemeDefinition>> = {
  light: { variant: 'light', tokens: { ...baseThemeTokens, ...lightColors } },
  dark: { variant: 'dark', tokens: { ...baseThemeTokens, ...darkColors } },
  aura: {
    variant: 'dark',
    tokens: {
      ...baseThemeTokens,
      '--font-sans': auraFont,
      '--font-mono': auraFont,
      ...auraColors,
    },
  },
};

/** The stacks name system fonts only, so there is no face to declare. */
const themeFontFaceCss = '';

/**
 * Takes unknown because the value can come from settings or storage. Object.hasOwn looks at own
 * keys alone; with the `in` operator, 'toString' would pass as a theme.
 */
export function isThemeId(value: unknown): value is ThemeId {
  return typeof value === 'string' && Object.hasOwn(themeTokens, value);
}

/** The theme to draw in before the application's settings can be read. */
export function resolveInitialTheme(): ThemeId {
  // Just the exact string 'false' turns the system's scheme off. On a first run the key is
  // missing, getItem gives null, and the system decides.
  if (localStorage.getItem('use_system_theme') !== 'false') {
    return matchMedia('(prefers-color-scheme: dark)').matches ? 'dark' : 'light';
  }
  // A missing or unknown name ends up as 'light'.
  const theme = localStorage.getItem('theme');
  return theme === 'aura' || theme === 'dark' ? theme : 'light';
}

/** Writes a theme's tokens onto the page; an unknown id gives the light theme. */
export function applyThemeTokens(theme: string = resolveInitialTheme()): void {
  // The default parameter steps in when no argument is given; a string that is no theme id goes to
  // light and does not consult the stored choice.
  const { tokens } = themeTokens[isThemeId(theme) ? theme : 'light'];
  const { style } = document.documentElement;
  // Properties are overwritten, never removed. Switching themes leaves nothing behind because the
  // sets share their names; a token found in just one theme would linger on the page after leaving
  // it.
  for (const [name, value] of Object.entries(tokens)) style.setProperty(name, value);
}

/**
 * Builds the variables by walking the names of the light set, so a token missing there would not
 * reach hosted apps. For 'light' and 'dark' the results differ in the shadows alone, since the
 * colours carry both schemes and the base is shared.
 */
export function buildMcpHostStyles(theme: string = 'light'): McpHostStyles {
  const id = isThemeId(theme) ? theme : 'light';
  const light = themeTokens.light.tokens;
  const dark = themeTokens.dark.tokens;
  const own = themeTokens[id].tokens;
  const variables: Record<string, string> = {};
  for (const name of Object.keys(light)) {
    // Colours of light and dark are sent as a pair, so the app's own color-scheme picks the side
    // without a new set. Aura has no light counterpart and sends its fixed values. Shadows stay
    // out of the pairing, as light-dark() chooses between colours and a shadow also holds lengths.
    const followsScheme = id !== 'aura' && name.startsWith('--color-');
    // '--color-background-secondary' becomes 'light-dark(#f5f7fa, #1d1f23)' for light and dark,
    // and '#1f1c2e' for aura.
    variables[name] = followsScheme ? `light-dark(${light[name]}, ${dark[name]})` : own[name]!;
  }
  return { variables, css: { fonts: themeFontFaceCss } };
}
