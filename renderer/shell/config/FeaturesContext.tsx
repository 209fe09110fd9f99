/*
 * Asks the agent server once, when the provider mounts, what it can do, and shares the answer
 * through a context. Until then `isLoading` is true and `localInference` false. A failed probe
 * ends the loading as well.
 */
import { createContext, type ReactNode, useContext, useEffect, useState } from 'react';
import { probeAgentCapabilities } from '../../agent/connection/agentFeatures.ts';

interface Features {
  /** The agent runs models of its own. False until that is known. */
  readonly localInference: boolean;
  /**
   * Turns false once the probe has settled, with or without success.
   */
  readonly isLoading: boolean;
}

const FeaturesContext = createContext<Features | null>(null);

export function useFeatures(): Features {
  const features = useContext(FeaturesContext);
  // The context starts out as null, so a missing provider shows here and not as a feature that
  // seems absent.
  if (!features) throw new Error('useFeatures must be used within a FeaturesProvider');
  return features;
}

/** Tells the window what its agent server can do. */
export function FeaturesProvider({ children }: { children: ReactNode }) {
  const [features, setFeatures] = useState<Features>({ localInference: false, isLoading: true });
  useEffect(() => {
    probeAgentCapabilities().then(
      ({ localInference }) => setFeatures({ localInference, isLoading: false }),
      (error: unknown) => {
        console.warn('[FeaturesContext] Failed to fetch features:', error);
        // Views cannot tell this from an agent without local inference; just the console has the
        // reason.
        setFeatures({ localInference: false, isLoading: false });
      },
    );
  }, []);
  return <FeaturesContext value={features}>{children}</FeaturesContext>;
}
