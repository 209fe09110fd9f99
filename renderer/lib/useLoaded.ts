import { useEffect, useState } from 'react';

/** Neither member is there while it loads. */
interface Loaded<Value> {
  readonly value?: Value;
  readonly hasFailed?: true;
}

/** What `load`, which must keep its identity, makes of `source`. A late answer is dropped. */
export function useLoaded<Source, Value>(
  source: Source,
  load: (source: Source) => Promise<Value>,
): Loaded<Value> {
  const [last, setLast] = useState<{ source: Source; loaded: Loaded<Value> }>();
  useEffect(() => {
    let isWanted = true;
    const finish = (loaded: Loaded<Value>) => isWanted && setLast({ source, loaded });
    load(source).then(
      (value) => finish({ value }),
      () => finish({ hasFailed: true }),
    );
    return () => {
      isWanted = false;
    };
  }, [source, load]);
  return last && last.source === source ? last.loaded : {};
}
