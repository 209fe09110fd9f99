import { useCallback, useEffect, useRef } from 'react';

/** Tells, when an answer comes late, whether the component that asked is still there. */
export function useIsShown(): () => boolean {
  const isShown = useRef(false);
  useEffect(() => {
    isShown.current = true;
    return () => {
      isShown.current = false;
    };
  }, []);
  return useCallback(() => isShown.current, []);
}
