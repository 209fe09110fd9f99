import { useEffect, useState } from 'react';
import { acpGetCanonicalModelInfo } from '../../agent/providers/providers.ts';
import type { CanonicalModelInfo } from '../../agent/records/providers.ts';

/** What the agent knows of a model; null when it knows nothing or does not answer. */
export async function getCanonicalModelInfoOrNull(
  provider: string,
  model: string,
): Promise<CanonicalModelInfo | null> {
  try {
    return await acpGetCanonicalModelInfo(provider, model);
  } catch {
    return null;
  }
}

/** Undefined until the answer for this very model is there. */
export function useModelInfo(
  provider: string | undefined,
  model: string | undefined,
): CanonicalModelInfo | null | undefined {
  const key = `${provider}/${model}`;
  const [answer, setAnswer] = useState<{ key: string; info: CanonicalModelInfo | null }>();
  useEffect(() => {
    if (!provider || !model) return undefined;
    let isCurrent = true;
    void getCanonicalModelInfoOrNull(provider, model).then((info) => {
      if (isCurrent) setAnswer({ key: `${provider}/${model}`, info });
    });
    return () => {
      isCurrent = false;
    };
  }, [provider, model]);
  return answer?.key === key ? answer.info : undefined;
}
