/** Most operations end before anybody could read that they run: what says so comes a little later. */
export const notAtOnce = 'transition-opacity delay-200 starting:opacity-0';
