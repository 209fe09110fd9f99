const names = ['ORVANE_KNOWLEDGE_BRIDGE', 'ORVANE_CHANNELS_BRIDGE'] as const;

const taken = new Map<string, string>();

/**
 * Takes the ways to the tools of the core out of the environment, which every program that this one
 * starts would inherit. `values` has those that the launcher has taken out before.
 */
export function takeCoreBridges(values: readonly string[] = []): void {
  for (const [index, name] of names.entries()) {
    taken.set(name, values[index] ?? process.env[name] ?? '');
    delete process.env[name];
  }
}

/** An address and its secret. Empty where the core has none, and for an agent that runs alone. */
export const coreBridge = (name: (typeof names)[number]): string =>
  taken.get(name) ?? process.env[name] ?? '';

/** Whoever knows the secret of one speaks to the core as the agent. */
export const coreBridgeSecrets = (): string[] =>
  names.flatMap((name) => coreBridge(name).split('|').slice(1));
