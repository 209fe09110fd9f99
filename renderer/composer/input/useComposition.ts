import { type RefObject, useEffect, useRef } from 'react';

/** Holds a promise that resolves once nothing is being composed with an input method. */
export function useComposition(
  input: RefObject<HTMLTextAreaElement | null>,
): RefObject<Promise<void>> {
  const ended = useRef(Promise.resolve());
  useEffect(() => {
    const field = input.current;
    let end = () => {};
    const begin = () => {
      ended.current = new Promise((resolve) => (end = resolve));
    };
    const finish = () => end();
    field?.addEventListener('compositionstart', begin);
    field?.addEventListener('compositionend', finish);
    return () => {
      field?.removeEventListener('compositionstart', begin);
      field?.removeEventListener('compositionend', finish);
      // A field that goes takes its composition along without a word.
      end();
    };
  }, [input]);
  return ended;
}
