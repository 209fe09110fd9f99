/** Stand for the project's own pages until whoever publishes it names them. */
const REPOSITORY = 'https://repository.orvane.invalid';
const DOCUMENTATION = 'https://docs.orvane.invalid';

export const projectLinks = {
  newIssue: `${REPOSITORY}/issues/new`,
  troubleshooting: `${DOCUMENTATION}/troubleshooting`,
  diagnostics: `${DOCUMENTATION}/troubleshooting/diagnostics`,
  quickStart: `${DOCUMENTATION}/quick-start`,
  hints: `${DOCUMENTATION}/guides/hints`,
  recipes: `${DOCUMENTATION}/guides/recipes`,
} as const;

/** An address that only holds the place would lead nowhere. */
export const isPublished = (link: string): boolean => !new URL(link).hostname.endsWith('.invalid');
