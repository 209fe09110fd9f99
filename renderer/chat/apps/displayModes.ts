import { isObject } from '../../../shared/jsonObject.ts';
import type { JsonObject } from '../../agent/message.ts';

/** The user and the app can change between these modes. */
const hostModes = ['inline', 'fullscreen', 'pip'] as const;
export type McpAppDisplayMode = (typeof hostModes)[number] | 'standalone';

const INLINE_HEIGHT = 200;
/** An app of any height would put what follows it out of reach; this one scrolls in itself. */
const HIGHEST_INLINE = 10_000;
/** How long an app that has come back still reports the size that it had elsewhere. */
const SETTLE_MS = 300;

export interface AppDisplay {
  readonly activeMode: McpAppDisplayMode;
  /** The modes that the app has declared, as far as the window has them. */
  readonly effectiveModes: readonly McpAppDisplayMode[];
  readonly appTitle?: string | undefined;
  /** This height stays while the app is elsewhere, so that the conversation does not move. */
  readonly inlineHeight: number;
  /** The height that the app has told last, in any mode. */
  readonly reportedHeight?: number;
  readonly changedAt?: number;
}

export const firstDisplay = (activeMode: McpAppDisplayMode): AppDisplay => ({
  activeMode,
  effectiveModes: [],
  inlineHeight: INLINE_HEIGHT,
});

export function changeDisplayMode(
  display: AppDisplay,
  mode: McpAppDisplayMode,
  now: number,
): AppDisplay {
  return mode === display.activeMode ? display : { ...display, activeMode: mode, changedAt: now };
}

export function availableModes({ activeMode, effectiveModes }: AppDisplay) {
  if (activeMode === 'standalone') return [activeMode];
  return effectiveModes.length > 0 ? effectiveModes : hostModes;
}

const fieldOf = (record: unknown, name: string) => (isObject(record) ? record[name] : undefined);

function withDeclared(display: AppDisplay, params: JsonObject): AppDisplay {
  const modes = fieldOf(
    params['appCapabilities'] ?? params['capabilities'],
    'availableDisplayModes',
  );
  const name = fieldOf(params['appInfo'] ?? params['clientInfo'], 'name');
  return {
    ...display,
    ...(Array.isArray(modes) && {
      effectiveModes: hostModes.filter((mode) => modes.includes(mode)),
    }),
    appTitle: (typeof name === 'string' && name.trim()) || display.appTitle,
  };
}

function withHeight(display: AppDisplay, height: unknown, now: number): AppDisplay {
  if (typeof height !== 'number' || !Number.isFinite(height) || height <= 0) return display;
  const { activeMode, changedAt = -Infinity } = display;
  const counts = activeMode === 'inline' && now - changedAt >= SETTLE_MS;
  return {
    ...display,
    reportedHeight: height,
    ...(counts && { inlineHeight: Math.min(height, HIGHEST_INLINE) }),
  };
}

/** What a message of the app changes about how it is shown. */
export function hearApp(
  display: AppDisplay,
  method: unknown,
  params: JsonObject,
  now: number,
): AppDisplay {
  if (display.activeMode === 'standalone') return display;
  switch (method) {
    case 'ui/initialize':
      return withDeclared(display, params);
    case 'ui/notifications/size-changed':
      return withHeight(display, params['height'], now);
    case 'ui/request-display-mode': {
      const mode = availableModes(display).find((known) => known === params['mode']);
      return mode ? changeDisplayMode(display, mode, now) : display;
    }
    // The page around the app tells this, since keys that are pressed in a frame do not leave it.
    case 'orvane/escape':
      return display.activeMode === 'fullscreen'
        ? changeDisplayMode(display, 'inline', now)
        : display;
    default:
      return display;
  }
}

/** Under which name an app is told the height; its width is fixed in every mode. */
const heightNames = {
  inline: undefined,
  fullscreen: 'height',
  standalone: 'height',
  pip: 'maxHeight',
} as const;

export function containerDimensionsFor(mode: McpAppDisplayMode, width: number, height: number) {
  const name = heightNames[mode];
  if (width <= 0 || (name && height <= 0)) return undefined;
  return { width, ...(name && { [name]: height }) };
}
