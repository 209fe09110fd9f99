const hues = ['peach', 'mint', 'blue', 'violet', 'gold'] as const;
export type TeamHue = (typeof hues)[number];

/** The same colour for a team wherever it stands. */
export function teamHue(teamId: string): TeamHue {
  if (teamId === 'film') return 'violet';
  let hash = 0;
  for (const character of teamId) hash = (Math.imul(hash, 31) + character.charCodeAt(0)) >>> 0;
  return hues[(hash >>> 4) % hues.length]!;
}
