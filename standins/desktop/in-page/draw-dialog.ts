/** What one dialog window shows; a file dialog also has a path and what lies in its folder. */
export interface DrawnDialog {
  title: string;
  message: string;
  detail: string;
  buttons: readonly string[];
  /**
   * Index into `buttons`. It gets the focus when the dialog has no path field, and it is the
   * answer to Enter inside that field. An index without a button just leaves nothing focused.
   */
  defaultId: number;
  cancelId: number;
  checkboxLabel: string;
  isChecked: boolean;
  /**
   * Null leaves out the path field and the list together, so `entries` then goes unused; an empty
   * string still draws both.
   */
  path: string | null;
  pathLabel: string;
  entries: readonly { name: string; path: string; isFolder: boolean }[];
}

export interface DialogAnswer {
  /**
   * Index of the pressed button, `cancelId` after Escape, or -1 when a folder was entered.
   */
  response: number;
  isChecked: boolean;
  path: string;
  /** The user went into a folder instead of pressing a button. */
  enteredFolder: string | null;
}

/**
 * Draws a dialog into an empty page and answers what the user did. Runs from its source text in a
 * world of its own; only real clicks and keys count.
 */
export function drawDialog(dialog: DrawnDialog): Promise<DialogAnswer> {
  // Only the first answer settles the promise, so later clicks and keys change nothing.
  const { promise, resolve } = Promise.withResolvers<DialogAnswer>();
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(`
    :root { color-scheme: light dark; font: 14px/1.5 system-ui, sans-serif; height: 100%; }
    body { margin: 0; height: 100%; }
    form { box-sizing: border-box; height: 100%; padding: 20px; display: flex; gap: 12px;
      flex-direction: column; }
    h1 { margin: 0; font-size: 15px; overflow-wrap: anywhere; }
    p { margin: 0; overflow: auto; white-space: pre-wrap; overflow-wrap: anywhere; opacity: 0.8; }
    input:not([type]) { width: 100%; box-sizing: border-box; font: inherit; padding: 6px 8px; }
    ul { flex: 1; margin: 0; padding: 4px; overflow: auto; list-style: none;
      border: 1px solid color-mix(in srgb, CanvasText 20%, transparent); border-radius: 6px; }
    li button { all: unset; display: block; box-sizing: border-box; width: 100%; padding: 3px 8px;
      border-radius: 4px; }
    li button:hover, li button:focus { background: Highlight; color: HighlightText; }
    footer { margin-top: auto; display: flex; gap: 8px; justify-content: flex-end; }
    footer button { font: inherit; padding: 5px 16px; }
  `);
  document.adoptedStyleSheets = [sheet];
  document.title = dialog.title || dialog.message;

  const form = document.createElement('form');
  // The checkbox and the path field exist even when they are not shown, because `answer` reads
  // both for every dialog.
  const checkbox = document.createElement('input');
  checkbox.type = 'checkbox';
  checkbox.checked = dialog.isChecked;
  const path = document.createElement('input');
  path.value = dialog.path ?? '';
  path.ariaLabel = dialog.pathLabel;

  function answer(response: number, enteredFolder: string | null = null) {
    resolve({ response, isChecked: checkbox.checked, path: path.value, enteredFolder });
  }

  function drawText(tag: 'h1' | 'p', text: string) {
    const element = document.createElement(tag);
    element.textContent = text;
    if (text) form.append(element);
  }

  function drawEntry({ name, path: entryPath, isFolder }: DrawnDialog['entries'][number]) {
    const line = document.createElement('li');
    const button = document.createElement('button');
    button.type = 'button';
    button.textContent = isFolder ? `${name}/` : name;
    button.addEventListener('click', (event) => {
      if (!event.isTrusted) return;
      // A folder ends this dialog: clicking `docs` with the path `/home/docs` answers response -1
      // and enteredFolder `/home/docs`, while `path` keeps what the field holds. A file only fills
      // the field, and the user still has to confirm.
      if (isFolder) answer(-1, entryPath);
      else path.value = entryPath;
    });
    line.append(button);
    return line;
  }

  function drawButton(label: string, index: number) {
    const button = document.createElement('button');
    button.type = 'button';
    button.textContent = label;
    button.addEventListener('click', (event) => event.isTrusted && answer(index));
    return button;
  }

  drawText('h1', dialog.message);
  drawText('p', dialog.detail);
  if (dialog.path !== null) {
    const list = document.createElement('ul');
    list.append(...dialog.entries.map(drawEntry));
    form.append(path, list);
  }
  if (dialog.checkboxLabel) {
    const label = document.createElement('label');
    label.append(checkbox, ` ${dialog.checkboxLabel}`);
    form.append(label);
  }
  const footer = document.createElement('footer');
  const buttons = dialog.buttons.map(drawButton);
  footer.append(...buttons);
  form.append(footer);
  // Enter in the single text field submits a form even without a submit button, and that would
  // load the page anew and lose the dialog.
  form.addEventListener('submit', (event) => event.preventDefault());
  // Enter counts here only in the path field. On a focused button the browser turns it into a
  // click, which `drawButton` already answers.
  window.onkeydown = (event) => {
    if (event.isTrusted && event.key === 'Escape') answer(dialog.cancelId);
    if (event.isTrusted && event.key === 'Enter' && event.target === path) answer(dialog.defaultId);
  };
  document.body.replaceChildren(form);
  // The focus can only be set now, since an element outside the document does not take it.
  (dialog.path === null ? buttons[dialog.defaultId] : path)?.focus();
  return promise;
}
