const fetchersByPath = new Map<string, () => Promise<unknown>>();

export function offerScreenCode(path: string, fetchCode: () => Promise<unknown>): void {
  fetchersByPath.set(path, fetchCode);
}

/** Fetches a screen's code before anybody asks for it. The screen itself tells of a failure. */
export function fetchScreenCode(path: string): void {
  void fetchersByPath
    .get(path)?.()
    .catch(() => undefined);
}

/** Properties of a control that leads to a screen: its code comes as the pointer or the focus does. */
export function prefetchScreen(path: string) {
  const fetchCode = () => fetchScreenCode(path);
  return { onPointerEnter: fetchCode, onFocus: fetchCode };
}
