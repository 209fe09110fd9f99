/*
 * Draws a one-line bar with a green dot, the translated word for a recipe and the given title,
 * which is cut off with an ellipsis when the bar is too narrow.
 */
import { defineMessages, useIntl } from '../../shell/i18n.ts';

const recipeHeaderMessages = defineMessages({
  recipeLabel: { id: 'recipeHeader.recipeLabel', defaultMessage: 'Recipe' },
});

export function RecipeHeader({ title }: { title: string }) {
  const { formatMessage } = useIntl();
  return (
    <div className="flex h-9 items-center gap-2 border-b bg-background-primary text-sm">
      <span className="size-2 shrink-0 rounded-full bg-background-success" />
      <span className="truncate">
        <span className="text-text-secondary">
          {formatMessage(recipeHeaderMessages.recipeLabel)}
        </span>{' '}
        {title}
      </span>
    </div>
  );
}
