const fetchersByPath = new Map<string, () => Promise<unknown>>();

export function offerScreenCode(path: string, fetchCode: () => Promise<unknown>): void {
  fetchersByPath.set(path, fetchCode);
}

/** Properties of a control that leads to a screen: its code comes as the pointer or the focus does. */
export function prefetchScreen(path: string) {
  // A failure is told by the screen itself, when it is opened.
  const fetchCode = () =>
    void fetchersByPath
      .get(path)?.()
      .catch(() => undefined);
  return { onPointerEnter: fetchCode, onFocus: fetchCode };
}
