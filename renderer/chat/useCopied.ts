import { useEffect, useRef, useState } from 'react';

const SHOWN_MS = 2_000;

/** True for two seconds after each call of the returned function. */
export function useCopied(): [isCopied: boolean, showCopied: () => void] {
  const [isCopied, setCopied] = useState(false);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);
  const showCopied = () => {
    clearTimeout(timer.current);
    setCopied(true);
    timer.current = setTimeout(() => setCopied(false), SHOWN_MS);
  };
  return [isCopied, showCopied];
}
