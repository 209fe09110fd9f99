/** The posts of a film crew, in the order in which lists show them. */
export const filmRoles = [
  'director',
  'adaptation',
  'showrunner',
  'screenwriter',
  'character',
  'art',
  'storyboard',
  'camera',
  'illustrator',
  'motion',
  'sound',
  'editor',
] as const;

export type FilmRole = (typeof filmRoles)[number];
