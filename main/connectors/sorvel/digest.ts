import { hash } from 'node:crypto';
import { isObject } from '../../../shared/jsonObject.ts';

/** The same for equal values, in whatever order their members stand. */
export function sorvelDigest(value: unknown): string {
  const json = JSON.stringify(value, (_name, part: unknown) =>
    isObject(part)
      ? Object.fromEntries(
          Object.keys(part)
            .sort()
            .map((name) => [name, part[name]]),
        )
      : part,
  );
  return hash('sha256', json);
}
