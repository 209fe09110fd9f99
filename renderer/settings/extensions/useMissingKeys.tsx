import { useEffect, useState } from 'react';
import { getMissingExtensionKeys } from '../../agent/extensions/extensions.ts';
import { useConfig } from '../../shell/config/ConfigContext.tsx';

/** Reads the list anew, as another window may have changed it; answers the keys that cannot run. */
export function useMissingKeys(): readonly string[] {
  const { extensionsList, getExtensions } = useConfig();
  const [missingKeys, setMissingKeys] = useState<readonly string[]>([]);
  useEffect(() => {
    getExtensions(true).catch((error: unknown) =>
      console.error('Failed to load extensions:', error),
    );
  }, [getExtensions]);
  useEffect(() => {
    getMissingExtensionKeys().then(setMissingKeys, () => undefined);
  }, [extensionsList]);
  return missingKeys;
}
