/** What the page draws above its screens. A native view would lie above that too. */
const OVERLAYS = [
  '[role=dialog], [role=alertdialog], [role=menu], dialog',
  // The kit's positioned popups.
  '[data-side]',
  '[data-slot=dialog-overlay], [data-slot=toast]',
].join();
const CLOSED = '[hidden], [data-closed], [data-state=closed]';

function covers(overlay: Element, area: DOMRect): boolean {
  if (overlay.closest(CLOSED)) return false;
  const box = overlay.getBoundingClientRect();
  const width = Math.min(box.right, area.right) - Math.max(box.left, area.left);
  const height = Math.min(box.bottom, area.bottom) - Math.max(box.top, area.top);
  // An overlay that is just fading in counts from its first frame on.
  const opacityProperty = !overlay.hasAttribute('data-open');
  return (
    width > 0 &&
    height > 0 &&
    overlay.checkVisibility({ opacityProperty, visibilityProperty: true })
  );
}

/** The overlays of the page. Only what changes is searched: the page may hold long conversations. */
export class Overlays {
  readonly #known = new Set(document.querySelectorAll(OVERLAYS));

  note({ type, target, addedNodes }: MutationRecord): void {
    if (type === 'attributes') this.#add(target);
    for (const node of addedNodes) {
      this.#add(node);
      if (node instanceof Element)
        node.querySelectorAll(OVERLAYS).forEach((inner) => this.#add(inner));
    }
  }

  cover(area: DOMRect): boolean {
    for (const overlay of this.#known) {
      if (!overlay.isConnected || !overlay.matches(OVERLAYS)) this.#known.delete(overlay);
    }
    return [...this.#known].some((overlay) => covers(overlay, area));
  }

  #add(node: Node): void {
    if (node instanceof Element && node.matches(OVERLAYS)) this.#known.add(node);
  }
}
