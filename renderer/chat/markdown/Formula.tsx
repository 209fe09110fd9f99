import { useLayoutEffect, useRef } from 'react';
import { typeset } from './formulas.ts';

interface FormulaProps {
  tex: string;
  /** Set on lines of its own. */
  display: boolean;
  /** The end of the formula has not arrived yet: it is shown as it is written. */
  isOpen?: boolean | undefined;
}

export function Formula({ tex, display, isOpen = false }: FormulaProps) {
  const box = useRef<HTMLSpanElement>(null);
  useLayoutEffect(() => {
    const element = box.current;
    if (!element) return;
    if (!isOpen) return typeset(element, tex, display);
    element.textContent = tex;
    return;
  }, [tex, display, isOpen]);
  return <span ref={box} className={display ? 'ov-formula' : undefined} />;
}
