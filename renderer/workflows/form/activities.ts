/** The entry of a recipe's activities that is no button but stands above them. */
const INTRODUCTION = /^message:/i;
const PREFIX = 'message:';

export const isIntroduction = (activity: string): boolean => INTRODUCTION.test(activity);

export function introductionOf(activities: readonly string[]): string | undefined {
  return activities.find(isIntroduction)?.slice(PREFIX.length);
}

/** Puts one introduction at the beginning in place of all; none when the text is empty. */
export function withIntroduction(activities: readonly string[], text: string): string[] {
  const buttons = activities.filter((activity) => !isIntroduction(activity));
  return text ? [PREFIX + text, ...buttons] : buttons;
}
