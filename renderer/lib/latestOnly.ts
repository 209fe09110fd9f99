/**
 * Tells the answer to the latest question from earlier ones that arrive late: call the returned
 * function when asking, and its result when the answer is there.
 */
export function latestOnly(): () => () => boolean {
  let latest = 0;
  return () => {
    const question = ++latest;
    return () => question === latest;
  };
}
