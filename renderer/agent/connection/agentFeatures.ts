import { getInitializeResponse } from './acpConnection.ts';
import { anyMap } from '../records/zod.ts';

export interface AgentCapabilities {
  readonly localInference: boolean;
  readonly recipeParameterScopes: boolean;
}

/** What the connected agent server can do; it names a feature to have it, whatever the value. */
export async function probeAgentCapabilities(): Promise<AgentCapabilities> {
  const { agentCapabilities } = await getInitializeResponse();
  const features = anyMap.safeParse(agentCapabilities?._meta?.['nimbrel']).data ?? {};
  return {
    localInference: 'localInference' in features,
    recipeParameterScopes: 'recipeParameterScopes' in features,
  };
}
