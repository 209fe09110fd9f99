/** Stand for the project's own pages until whoever publishes it names them. */
const REPOSITORY = 'https://repository.orvane.invalid';
const DOCUMENTATION = 'https://docs.orvane.invalid';

export const projectLinks = {
  newIssue: `${REPOSITORY}/issues/new`,
  troubleshooting: `${DOCUMENTATION}/troubleshooting`,
  diagnostics: `${DOCUMENTATION}/troubleshooting/diagnostics`,
  hints: `${DOCUMENTATION}/guides/hints`,
} as const;
