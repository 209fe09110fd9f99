/**
 * Keeps a fixed host element with a canvas and an unseen text field for each view id, paints
 * base64 pictures on the canvas, and turns the user's events there into `ViewInput` records for
 * `report`. The returned methods share one map of views: `place` creates a view on first use,
 * `draw` paints only into one that exists, and `remove` forgets it. A press on the canvas focuses
 * the field; from then on a key is sent as a key, while composed or pasted text gathers in the
 * field and is sent as text.
 */
interface ViewArea {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** What the user does in the picture of another page, in that picture's pixels. */
export type ViewInput =
  | {
      kind: 'mouse';
      type: 'mousePressed' | 'mouseReleased' | 'mouseMoved' | 'mouseWheel';
      x: number;
      y: number;
      button: 'none' | 'left' | 'middle' | 'right' | 'back' | 'forward';
      /**
       * Bit mask of the buttons still held, whereas `button` names the one that changed.
       */
      buttons: number;
      clickCount: number;
      modifiers: number;
      deltaX: number;
      deltaY: number;
    }
  | {
      kind: 'key';
      type: 'keyDown' | 'rawKeyDown' | 'keyUp';
      key: string;
      code: string;
      /**
       * Empty when the key types nothing; a press is then a `rawKeyDown`.
       */
      text: string;
      windowsVirtualKeyCode: number;
      modifiers: number;
      autoRepeat: boolean;
    }
  | { kind: 'text'; text: string }
  | { kind: 'copy'; isCut: boolean };

/** What the core's side calls in this world. */
export interface EmbeddedViews {
  /** `area` is in the pixels of the window, which `zoom` makes those of this page. */
  place(id: string, area: ViewArea | null, zoom: number): void;
  draw(id: string, picture: string): Promise<void>;
  copy(text: string): Promise<void>;
  remove(id: string): void;
}

/**
 * Shows live pictures of pages that run elsewhere, above this page, and reports what the user does
 * in them. Runs from its source text in the preload's world.
 */
export function createEmbeddedViews(
  report: (name: string, detail: { id: string; input: ViewInput }) => void,
): EmbeddedViews {
  // In the order of `MouseEvent.button`, which serves as the index.
  const BUTTONS = ['left', 'middle', 'right', 'back', 'forward'] as const;
  const views = new Map<string, ReturnType<typeof createView>>();

  function modifiersOf(event: MouseEvent | KeyboardEvent): number {
    const { altKey, ctrlKey, metaKey, shiftKey } = event;
    // One bit for each key, so Ctrl with Shift gives 2 + 8 = 10.
    return Number(altKey) + 2 * Number(ctrlKey) + 4 * Number(metaKey) + 8 * Number(shiftKey);
  }

  function createView(id: string) {
    // It stands beside the body, which the page watches for changes that move the view.
    const host = document.createElement('desktop-view');
    // `all: initial` has to come first, since it would reset whatever stood before it. The view
    // stays hidden until `place` gives it an area.
    host.style.cssText = 'all: initial; position: fixed; z-index: 2147483000; display: none;';
    const canvas = document.createElement('canvas');
    canvas.style.cssText = 'display: block; width: 100%; height: 100%;';
    // Keys and compositions need a field; what it holds is passed on at once.
    const field = document.createElement('textarea');
    field.ariaLabel = 'Embedded page';
    field.style.cssText =
      'position: absolute; opacity: 0; width: 1px; height: 1em; border: 0; resize: none; pointer-events: none;';
    host.attachShadow({ mode: 'open' }).append(canvas, field);
    document.documentElement.append(host);
    const send = (input: ViewInput) => report('view-input', { id, input });

    function sendMouse(
      type: Extract<ViewInput, { kind: 'mouse' }>['type'],
      event: MouseEvent,
      { deltaX = 0, deltaY = 0 } = {},
    ) {
      const { offsetX: x, offsetY: y, buttons, detail: clickCount } = event;
      const isMove = type === 'mouseMoved' || type === 'mouseWheel';
      const button = isMove ? 'none' : (BUTTONS[event.button] ?? 'none');
      const modifiers = modifiersOf(event);
      const place = { x, y, button, buttons, clickCount, modifiers, deltaX, deltaY } as const;
      send({ kind: 'mouse', type, ...place });
    }

    function sendKey(type: 'keyDown' | 'keyUp', event: KeyboardEvent) {
      // The input method has not decided yet what this key types.
      if (event.isComposing || event.key === 'Process') return;
      event.stopPropagation();
      const { key, code, keyCode: windowsVirtualKeyCode, repeat: autoRepeat } = event;
      const isCommand = event.ctrlKey || event.metaKey;
      // These keep their default action: a paste lands in the field and leaves through its `input`
      // event as text. Copy and cut are reported once, on the press, because the selection lies in
      // the other page.
      if (isCommand && ['c', 'v', 'x'].includes(key.toLowerCase())) {
        const letter = key.toLowerCase();
        if (type === 'keyDown' && letter !== 'v') send({ kind: 'copy', isCut: letter === 'x' });
        return;
      }
      // Without this the character would also land in the field and be sent a second time as text.
      event.preventDefault();
      const typed = key === 'Enter' ? '\r' : key;
      // A plain `a` gives the text `a` and stays `keyDown`; ArrowLeft is longer than one character
      // and Ctrl+A is a command, so both give no text and become `rawKeyDown`.
      const text = type === 'keyDown' && typed.length === 1 && !isCommand ? typed : '';
      const keyType = type === 'keyDown' && !text ? 'rawKeyDown' : type;
      const modifiers = modifiersOf(event);
      const described = { key, code, text, windowsVirtualKeyCode, modifiers, autoRepeat };
      send({ kind: 'key', type: keyType, ...described });
    }

    function sendText() {
      if (field.value) send({ kind: 'text', text: field.value });
      // Emptied at once, so that an `input` event after the end of a composition finds nothing to
      // send again.
      field.value = '';
    }

    canvas.addEventListener('mousedown', (event) => {
      // The default action of the press would take the focus away from the field again.
      event.preventDefault();
      field.style.left = `${event.offsetX}px`;
      field.style.top = `${event.offsetY}px`;
      field.focus({ preventScroll: true });
      sendMouse('mousePressed', event);
    });
    canvas.addEventListener('mouseup', (event) => {
      event.preventDefault();
      event.stopPropagation();
      sendMouse('mouseReleased', event);
    });
    canvas.addEventListener('mousemove', (event) => sendMouse('mouseMoved', event));
    canvas.addEventListener(
      'wheel',
      (event) => {
        event.preventDefault();
        sendMouse('mouseWheel', event, event);
      },
      { passive: false },
    );
    canvas.addEventListener('contextmenu', (event) => event.preventDefault());
    field.addEventListener('keydown', (event) => sendKey('keyDown', event));
    field.addEventListener('keyup', (event) => sendKey('keyUp', event));
    field.addEventListener('compositionend', sendText);
    field.addEventListener('input', (event) => {
      // Unfinished compositions stay in the field until `compositionend` sends the result.
      if (!(event instanceof InputEvent && event.isComposing)) sendText();
    });
    return { host, canvas };
  }

  function findView(id: string) {
    const known = views.get(id);
    if (known) return known;
    const created = createView(id);
    views.set(id, created);
    return created;
  }

  return {
    place(id, area, zoom) {
      const { style } = findView(id).host;
      style.display = area ? 'block' : 'none';
      if (!area) return;
      // With a zoom of 2, an area 800 wide becomes 400px in this page.
      for (const side of ['width', 'height'] as const) style[side] = `${area[side] / zoom}px`;
      style.left = `${area.x / zoom}px`;
      style.top = `${area.y / zoom}px`;
    },
    async draw(id, picture) {
      const bytes = Uint8Array.from(atob(picture), (character) => character.charCodeAt(0));
      const image = await createImageBitmap(new Blob([bytes]));
      // Looked up only after decoding, as the view may have been removed meanwhile; the bitmap is
      // then released undrawn.
      const canvas = views.get(id)?.canvas;
      if (!canvas) return image.close();
      // Setting a canvas size clears the canvas even if the value is the same, so it is set only
      // on a change.
      if (canvas.width !== image.width) canvas.width = image.width;
      if (canvas.height !== image.height) canvas.height = image.height;
      canvas.getContext('2d')?.drawImage(image, 0, 0);
      image.close();
    },
    copy: (text) => navigator.clipboard.writeText(text),
    remove(id) {
      views.get(id)?.host.remove();
      views.delete(id);
    },
  };
}
