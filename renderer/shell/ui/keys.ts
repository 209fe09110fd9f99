interface KeyPress {
  key: string;
  keyCode?: number;
  isComposing?: boolean;
  nativeEvent?: { isComposing?: boolean };
}

/**
 * True while an input method (Chinese, Japanese, Korean) still composes: the key belongs to it.
 * The Enter that ends a composition arrives in some browsers after it, with key code 229.
 */
export function isComposing(event: KeyPress): boolean {
  return (
    event.isComposing === true || event.nativeEvent?.isComposing === true || event.keyCode === 229
  );
}

/** Enter that is ours to answer: not part of a composition. */
export function isEnter(event: KeyPress): boolean {
  return event.key === 'Enter' && !isComposing(event);
}

/** Escape that is ours to answer: not part of a composition. */
export function isEscape(event: KeyPress): boolean {
  return event.key === 'Escape' && !isComposing(event);
}
