import { loadExtensionsAtStart } from './builtinExtensions.ts';

let loading: ReturnType<typeof loadExtensionsAtStart> | undefined;

/**
 * The agent's extensions, brought in line once for each window. Whoever relies on one of ours waits
 * here; after a failure the next one who asks tries again.
 */
export function extensionsAtStart(): ReturnType<typeof loadExtensionsAtStart> {
  loading ??= loadExtensionsAtStart().catch((error: unknown) => {
    loading = undefined;
    throw error;
  });
  return loading;
}
