/** A menu item as the page draws it; a separator has no label. */
export interface DrawnItem {
  /**
   * Answered when the item is clicked; an item with a submenu never answers its own.
   */
  id: number;
  label: string;
  /**
   * Only shown as text, the menu does not listen for it. An item with a submenu shows an arrow
   * instead.
   */
  shortcut: string;
  isSeparator: boolean;
  isEnabled: boolean;
  /** Null for items without a check mark. */
  isChecked: boolean | null;
  items: DrawnItem[];
}

/**
 * Draws a menu over the page and answers the chosen item's id, or null. Runs from its source text in
 * the preload's world; only real clicks and keys of the user count. Without a place it opens where
 * the pointer was pressed last.
 */
export function drawMenu(
  items: DrawnItem[],
  place: { x: number; y: number } | null,
): Promise<number | null> {
  const { x, y } = place ?? Reflect.get(globalThis, 'lastPointer') ?? { x: 0, y: 0 };
  const { promise, resolve } = Promise.withResolvers<number | null>();
  // Remembered before the menu takes the focus, so that `close` can give it back.
  const focusedBefore = document.activeElement;
  // A page that does not choose between light and dark leaves it to the system.
  const { colorScheme } = getComputedStyle(document.documentElement);
  const host = document.createElement('desktop-menu');
  const root = host.attachShadow({ mode: 'open' });
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(`
    :host { all: initial; color-scheme: ${colorScheme === 'normal' ? 'light dark' : colorScheme};
      position: fixed; inset: 0; z-index: 2147483647; font: 13px/1.4 system-ui, sans-serif; }
    ul { position: absolute; margin: 0; padding: 4px; list-style: none; min-width: 180px;
      max-height: 100vh; box-sizing: border-box; background: Canvas; color: CanvasText;
      border: 1px solid color-mix(in srgb, CanvasText 20%, transparent); border-radius: 8px;
      box-shadow: 0 8px 24px rgb(0 0 0 / 20%); }
    li { position: relative; }
    li > ul { display: none; left: 100%; top: -5px; }
    li:focus-within > ul, li:hover > ul { display: block; }
    button { all: unset; box-sizing: border-box; width: 100%; display: flex; gap: 8px;
      padding: 5px 10px 5px 6px; border-radius: 5px; white-space: nowrap; }
    button::before { content: attr(data-mark); width: 14px; text-align: center; }
    button:focus, button:hover { background: Highlight; color: HighlightText; }
    button:disabled { background: none; color: GrayText; }
    kbd { margin-left: auto; padding-left: 24px; font: inherit; opacity: 0.65; }
    hr { margin: 4px 6px; border: 0;
      border-top: 1px solid color-mix(in srgb, CanvasText 15%, transparent); }
  `);
  root.adoptedStyleSheets = [sheet];

  // Every way out of the menu ends here. The blur listener sits on the window and would outlive
  // the removed host, so it has to be taken off separately.
  function close(id: number | null) {
    host.remove();
    window.removeEventListener('blur', onBlur);
    if (focusedBefore instanceof HTMLElement) focusedBefore.focus({ preventScroll: true });
    resolve(id);
  }

  function onBlur() {
    close(null);
  }

  // Calls `drawList` for a submenu, which calls this again for each of its items, so menus nest to
  // any depth.
  function drawItem(item: DrawnItem): HTMLLIElement {
    const line = document.createElement('li');
    if (item.isSeparator) {
      line.role = 'separator';
      line.append(document.createElement('hr'));
      return line;
    }
    line.role = 'none';
    const button = document.createElement('button');
    button.role = item.isChecked === null ? 'menuitem' : 'menuitemcheckbox';
    if (item.isChecked !== null) button.ariaChecked = String(item.isChecked);
    // The style sheet prints this mark before the label. An empty mark still takes its width,
    // which keeps the labels aligned.
    button.dataset['mark'] = item.isChecked ? '✓' : '';
    button.disabled = !item.isEnabled;
    const shortcut = document.createElement('kbd');
    shortcut.textContent = item.items.length > 0 ? '›' : item.shortcut;
    button.append(item.label, shortcut);
    line.append(button);
    if (item.items.length > 0) {
      button.ariaHasPopup = 'menu';
      // The submenu lies inside its parent's line, because the style sheet opens it while that
      // line is hovered or holds the focus.
      line.append(drawList(item.items));
    } else {
      button.addEventListener('click', (event) => event.isTrusted && close(item.id));
    }
    return line;
  }

  function drawList(listed: DrawnItem[]): HTMLUListElement {
    const list = document.createElement('ul');
    list.role = 'menu';
    list.append(...listed.map(drawItem));
    return list;
  }

  /** The enabled buttons of the list that holds the focus. */
  function findNeighbours(list: Element | null | undefined): HTMLButtonElement[] {
    // The child selectors keep out the buttons of nested submenus, and separators have no button
    // to find.
    return [...(list?.querySelectorAll<HTMLButtonElement>(':scope > li > button:enabled') ?? [])];
  }

  // Looks up the target for every known key, then focuses the one for `key`. True means that the
  // key belongs to the menu, even if there was nowhere to go.
  function moveFocus(key: string): boolean {
    const line = root.activeElement?.closest('li');
    const list = line?.closest('ul') ?? root.querySelector('ul');
    const neighbours = findNeighbours(list);
    // This is -1 when no button of the list has the focus; down then starts at the first and up at
    // the last. With three enabled items, down from index 2 gives (2 + 1) % 3 = 0, and up from
    // index 0 gives the last.
    const current = neighbours.findIndex((button) => button === root.activeElement);
    const targets: Record<string, HTMLButtonElement | null | undefined> = {
      ArrowDown: neighbours[(current + 1) % neighbours.length],
      ArrowUp: neighbours.at(current <= 0 ? -1 : current - 1),
      Home: neighbours[0],
      End: neighbours.at(-1),
      ArrowRight: findNeighbours(line?.querySelector('ul'))[0],
      ArrowLeft: list?.parentElement?.querySelector<HTMLButtonElement>(':scope > button'),
    };
    targets[key]?.focus();
    return key in targets;
  }

  host.addEventListener('keydown', (event) => {
    // Keeps keys meant for the menu from bubbling on to the page's own listeners.
    event.stopPropagation();
    if (event.key === 'Escape' || event.key === 'Tab') close(null);
    else if (!moveFocus(event.key)) return;
    event.preventDefault();
  });
  host.addEventListener('mousedown', (event) => {
    // The host covers the whole window, so a press whose innermost target is the host itself fell
    // outside the lists.
    if (event.composedPath()[0] === host) close(null);
  });
  window.addEventListener('blur', onBlur);

  const list = drawList(items);
  root.append(list);
  document.documentElement.append(host);
  // The list has a size only once it is in the document, so it is measured after the append and
  // moved afterwards.
  const { width, height } = list.getBoundingClientRect();
  // Keeps the menu inside the window: at x 900 in a window 1000 wide, a menu of 200 moves to 800.
  // If it is wider than the window, the outer maximum holds it at 0.
  list.style.left = `${Math.max(0, Math.min(x, window.innerWidth - width))}px`;
  list.style.top = `${Math.max(0, Math.min(y, window.innerHeight - height))}px`;
  findNeighbours(list)[0]?.focus();
  return promise;
}
