/** They are tried in this order, wherever they stand in a model's id. */
export const preferredModelPatterns: readonly RegExp[] = [
  /claude-sonnet-4/i,
  /claude-4/i,
  /gpt-4o(?!-mini)/i,
  /claude-3-5-sonnet/i,
  /claude-3\.5-sonnet/i,
  /gpt-4-turbo/i,
  /gpt-4(?![-o])/i,
  /claude-3-opus/i,
  /claude-3-sonnet/i,
  /gemini-pro/i,
  /llama-3/i,
  /gpt-4o-mini/i,
  /claude-3-haiku/i,
  /gemini/i,
];

/** Stands among a provider's models for one that the user types. */
export const CUSTOM_MODEL = 'custom';

/** The model to start with at a provider; null when it offers none. */
export function pickPreferredModel(options: readonly { value: string }[]): string | null {
  const models = options
    .map(({ value }) => value)
    .filter((value) => value !== CUSTOM_MODEL && !value.startsWith('__'));
  for (const pattern of preferredModelPatterns) {
    const match = models.find((model) => pattern.test(model));
    if (match) return match;
  }
  return models[0] ?? null;
}
