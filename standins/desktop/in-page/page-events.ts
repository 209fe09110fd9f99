export interface KeyNotice {
  type: 'keyDown';
  key: string;
  code: string;
  isAutoRepeat: boolean;
  isComposing: boolean;
  shift: boolean;
  control: boolean;
  alt: boolean;
  meta: boolean;
}

/**
 * Reports what the protocol does not: focus, size, title, keys, clicks. `ask` halts the page until
 * the core has answered. Runs from its source text in the preload's world.
 */
export function reportPageEvents(
  report: (name: string, detail?: unknown) => void,
  ask: (name: string, detail: unknown) => unknown,
): void {
  /** Schemes whose links the browser follows by itself, where the core can refuse them. */
  const LOADED_SCHEMES = ['http:', 'https:', 'file:', 'blob:', 'data:', 'about:', 'javascript:'];
  /** Shortcuts of the browser that would open or close its own windows and bars. */
  const BROWSER_KEYS = /^(Ctrl\+(Shift\+)?[gtnw]|Ctrl\+[fhjopsu]|F1|F3|F6|F7|F10)$/i;
  const MOVE_CHECK_MS = 2_000;

  function describeWindow() {
    return {
      x: window.screenX,
      y: window.screenY,
      width: window.outerWidth,
      height: window.outerHeight,
      contentWidth: window.innerWidth,
      contentHeight: window.innerHeight,
      pixelRatio: window.devicePixelRatio,
    };
  }

  function describeKey(event: KeyboardEvent): KeyNotice {
    return {
      type: 'keyDown',
      key: event.key,
      code: event.code,
      isAutoRepeat: event.repeat,
      isComposing: event.isComposing,
      shift: event.shiftKey,
      control: event.ctrlKey,
      alt: event.altKey,
      meta: event.metaKey,
    };
  }

  /** Plain typing never waits for the core. */
  function mayBeShortcut({ key, ctrlKey, altKey, metaKey }: KeyboardEvent): boolean {
    if (['Control', 'Alt', 'Meta', 'Shift', 'AltGraph'].includes(key)) return false;
    return ctrlKey || altKey || metaKey || key === 'Escape' || /^F\d+$/.test(key);
  }

  function isBrowserKey({ key, ctrlKey, shiftKey }: KeyboardEvent): boolean {
    return BROWSER_KEYS.test(`${ctrlKey ? 'Ctrl+' : ''}${shiftKey ? 'Shift+' : ''}${key}`);
  }

  function listen<Name extends keyof WindowEventMap>(
    name: Name,
    listener: (event: WindowEventMap[Name]) => void,
    capture = false,
  ) {
    window.addEventListener(name, (event) => event.isTrusted && listener(event), { capture });
  }

  listen('focus', () => report('focus', describeWindow()));
  listen('blur', () => {
    // A frame inside the page takes the focus from this window object, not from the window.
    if (!document.hasFocus()) report('blur');
  });
  listen('resize', () => report('resize', describeWindow()));
  // No event tells of a move.
  let place = `${window.screenX} ${window.screenY}`;
  setInterval(() => {
    const before = place;
    place = `${window.screenX} ${window.screenY}`;
    if (place !== before) report('resize', describeWindow());
  }, MOVE_CHECK_MS);

  /** The application menu's shortcuts come after the page, which may use the keys itself. */
  function answerShortcut(event: KeyboardEvent) {
    if (!event.isTrusted || event.defaultPrevented || !mayBeShortcut(event)) return;
    if (ask('shortcut', describeKey(event)) || isBrowserKey(event)) event.preventDefault();
  }

  listen(
    'keydown',
    (event) => {
      if (!mayBeShortcut(event)) return;
      // It moves behind the listeners that the page has put on the window meanwhile.
      window.removeEventListener('keydown', answerShortcut);
      window.addEventListener('keydown', answerShortcut);
      if (!ask('key', describeKey(event))) return;
      event.preventDefault();
      event.stopImmediatePropagation();
    },
    true,
  );

  /** A press of Alt alone asks for the application menu. */
  let isAltAlone = false;
  listen('keydown', ({ key }) => (isAltAlone = key === 'Alt'), true);
  listen('keyup', ({ key }) => key === 'Alt' && isAltAlone && report('menu-key'), true);

  const notePlace = ({ clientX: x, clientY: y }: MouseEvent) => {
    Object.assign(globalThis, { lastPointer: { x, y } });
  };
  listen(
    'mousedown',
    (event) => {
      isAltAlone = false;
      notePlace(event);
    },
    true,
  );
  // A disabled button tells nothing of a press on it, but its menu can be asked for.
  listen('contextmenu', notePlace, true);
  listen('mouseup', (event) => {
    if (event.button !== 3 && event.button !== 4) return;
    event.preventDefault();
    report('command', event.button === 3 ? 'browser-backward' : 'browser-forward');
  });

  listen('click', (event) => {
    const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement);
    if (event.defaultPrevented || !link?.href || LOADED_SCHEMES.includes(link.protocol)) return;
    event.preventDefault();
    report('outside-link', { url: link.href, newWindow: link.target === '_blank' });
  });

  listen('contextmenu', (event) => {
    if (event.defaultPrevented) return;
    event.preventDefault();
    const path = event.composedPath();
    const image = path.find((node) => node instanceof HTMLImageElement);
    const link = path.find((node) => node instanceof HTMLAnchorElement);
    const [target] = path;
    const field = target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement;
    const selected = field
      ? target.value.slice(target.selectionStart ?? 0, target.selectionEnd ?? 0)
      : String(window.getSelection() ?? '');
    report('context-menu', {
      x: event.clientX,
      y: event.clientY,
      linkURL: link?.href ?? '',
      linkText: link?.textContent ?? '',
      srcURL: image?.src ?? '',
      mediaType: image ? 'image' : 'none',
      hasImageContents: image !== undefined,
      selectionText: selected,
      isEditable: field || (target instanceof HTMLElement && target.isContentEditable),
    });
  });

  const darkColors = window.matchMedia('(prefers-color-scheme: dark)');
  const reportColors = () => report('color-scheme', darkColors.matches);
  darkColors.addEventListener('change', reportColors);
  reportColors();

  window.addEventListener('DOMContentLoaded', () => {
    report('title', document.title);
    new MutationObserver(() => report('title', document.title)).observe(document.head, {
      childList: true,
      characterData: true,
      subtree: true,
    });
    report(document.hasFocus() ? 'focus' : 'resize', describeWindow());
  });
}
