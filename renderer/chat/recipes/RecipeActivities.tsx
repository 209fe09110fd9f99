/*
 * Shows a recipe's opening screen: an optional introduction as Markdown, then a button for each
 * remaining activity that sends its text through append.
 */
import { AppIcon } from '../../shell/ui/images.tsx';
import { MarkdownContent } from '../markdown/MarkdownContent.tsx';

const INTRODUCTION = /^message:/i;
const LABEL_LENGTH = 60;

interface RecipeActivitiesProps {
  activities: readonly string[] | null | undefined;
  /** Sends a text as the user's next message. */
  append: (text: string) => void;
}

/** What a recipe offers to begin with. */
export function RecipeActivities({ activities, append }: RecipeActivitiesProps) {
  if (!activities?.length) return null;
  const introduction = activities.find((activity) => INTRODUCTION.test(activity));
  // Compares by text, so exact copies of the introduction vanish too, while a second, different
  // 'message:' entry stays as a button with its prefix. Without an introduction everything is
  // kept.
  const prompts = activities.filter((activity) => activity !== introduction);
  return (
    <div className="grid justify-items-start gap-4 py-6">
      <AppIcon className="size-16" />
      {introduction && (
        <div className="ov-fade-in w-full rounded-lg border px-4 py-3">
          <MarkdownContent content={introduction.replace(INTRODUCTION, '').trim()} />
        </div>
      )}
      <div className="ov-fade-in flex flex-wrap gap-2">
        {prompts.map((prompt, index) => {
          // Only the label is cut: a prompt of 61 characters shows 60 and three dots, but the
          // tooltip and the sent text stay whole.
          const isLong = prompt.length > LABEL_LENGTH;
          return (
            <button
              key={index}
              type="button"
              title={isLong ? prompt : undefined}
              className="rounded-lg border px-3 py-2 text-left text-sm hover:bg-background-secondary"
              onClick={() => append(prompt)}
            >
              {isLong ? `${prompt.slice(0, LABEL_LENGTH)}...` : prompt}
            </button>
          );
        })}
      </div>
    </div>
  );
}
