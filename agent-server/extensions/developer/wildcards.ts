/** Compares `value` with a pattern whose `star` is any number of items; always linear in both. */
export function matchesItems<Item, Wanted>(
  value: readonly Item[],
  pattern: readonly Wanted[],
  star: Wanted,
  fits: (item: Item, wanted: Wanted) => boolean,
): boolean {
  let at = 0;
  let next = 0;
  let lastStar = -1;
  let resume = 0;
  while (at < value.length) {
    const wanted = pattern[next];
    if (next < pattern.length && wanted === star) {
      lastStar = next;
      next += 1;
      resume = at;
    } else if (next < pattern.length && fits(value[at]!, wanted!)) {
      next += 1;
      at += 1;
    } else if (lastStar >= 0) {
      next = lastStar + 1;
      resume += 1;
      at = resume;
    } else {
      return false;
    }
  }
  return pattern.slice(next).every((wanted) => wanted === star);
}

/** `*` stands for any text, `?` for one character. */
export function matchesWildcards(value: string, pattern: string): boolean {
  const fits = (character: string, wanted: string) => wanted === '?' || wanted === character;
  return matchesItems(Array.from(value), Array.from(pattern), '*', fits);
}
