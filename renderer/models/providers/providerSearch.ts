import type { ProviderDetails } from '../../agent/providers/providers.ts';

const nameOf = ({ metadata }: ProviderDetails): string => metadata.display_name;

/**
 * Without a search the featured and the configured providers, else all that match; what is set up
 * comes first. `others` are found only by searching.
 */
export function findProviders(
  providers: readonly ProviderDetails[],
  others: readonly ProviderDetails[],
  search: string,
): ProviderDetails[] {
  const query = search.trim().toLowerCase();
  const sorted = providers.toSorted(
    (left, right) =>
      Number(right.is_configured) - Number(left.is_configured) ||
      nameOf(left).localeCompare(nameOf(right)),
  );
  if (!query) return sorted.filter((provider) => provider.featured || provider.is_configured);
  const known = new Set(providers.map(({ name }) => name));
  return [...sorted, ...others.filter(({ name }) => !known.has(name))].filter(
    (provider) =>
      nameOf(provider).toLowerCase().includes(query) ||
      provider.metadata.description.toLowerCase().includes(query),
  );
}
