/*
 * Draws one saved recipe as a row of the list, with its texts on the left and its buttons on the
 * right. The row changes nothing itself: buttons and menu items hand the saved recipe to callbacks
 * in an actions object that the parent owns and shares between rows. To keep long lists cheap, the
 * row is memoised and its buttons are mounted only while the row counts as near.
 */
import { ExternalLink, Pencil, Play, Share2, SquareSlash, Trash2 } from 'lucide-react';
import { memo } from 'react';
import { formatLocalDate, type SavedRecipe } from '../agent/recipes/savedRecipes.ts';
import { useIsNear } from '../lib/useIsNear.ts';
import { MenuButton } from '../sessions/MenuButton.tsx';
import { useIntl } from '../shell/i18n.ts';
import { kindIcons } from '../shell/kindIcons.ts';
import { DropdownMenuItem, DropdownMenuSeparator } from '../shell/ui/DropdownMenu.tsx';
import { IconButton } from '../shell/ui/IconButton.tsx';
import { describeRecipeSchedule } from './recipeLibrary.ts';
import { recipesMessages as texts } from './recipesMessages.ts';

/**
 * The result is unknown so that plain and async handlers both fit; the row drops whatever comes
 * back.
 */
type RowAction = (saved: SavedRecipe) => unknown;

/**
 * The recipe comes in as an argument instead of being bound into each callback, so one object can
 * serve all rows and keep its identity.
 */
export interface RecipeRowActions {
  readonly use: RowAction;
  readonly openInNewWindow: RowAction;
  readonly edit: RowAction;
  readonly copyLink: RowAction;
  readonly copyYaml: RowAction;
  readonly exportFile: RowAction;
  readonly editCommand: RowAction;
  readonly editSchedule: RowAction;
  readonly delete: RowAction;
}

/**
 * memo compares these props by identity: a new saved object redraws its own row, while a change of
 * isBusy redraws every row.
 */
interface RecipeRowProps {
  saved: SavedRecipe;
  /** They keep their identity, or every row is drawn again. */
  actions: RecipeRowActions;
  /** Another recipe is being started. */
  isBusy: boolean;
}

export const RecipeRow = memo(function RecipeRow({ saved, actions, isBusy }: RecipeRowProps) {
  const { formatMessage, locale } = useIntl();
  // There may be hundreds of rows, each with nine buttons.
  const [watch, isNear] = useIsNear();
  // Schedule and slash command are optional. When either is empty, its span in the line below the
  // description is left out.
  const { recipe, last_modified: modified, schedule_cron: cron, slash_command: command } = saved;
  // With content-visibility the browser skips the layout of rows off screen and reckons with a
  // height of 86px until it has measured the real one, so the scrollbar stays roughly right.
  return (
    <li
      ref={watch}
      className="flex items-center gap-4 border-t px-2 py-3 [contain-intrinsic-height:auto_86px] [content-visibility:auto] hover:bg-background-secondary"
    >
      <div className="grid min-w-0 flex-1 gap-0.5">
        <h2 className="truncate text-md font-semibold" title={recipe.title}>
          {recipe.title}
        </h2>
        <p className="line-clamp-2 text-sm wrap-anywhere text-text-secondary">
          {recipe.description}
        </p>
        <p className="flex flex-wrap gap-x-4 text-xs text-text-tertiary">
          <time dateTime={modified}>{formatLocalDate(modified, locale)}</time>
          {cron && (
            <span>{formatMessage(texts.runs, { schedule: describeRecipeSchedule(cron) })}</span>
          )}
          {command && <span className="font-mono">/{command}</span>}
        </p>
      </div>
      {isNear && <RowButtons saved={saved} actions={actions} isBusy={isBusy} />}
    </li>
  );
});

/**
 * A component of its own, so that the row can leave out the whole group, with its handlers and
 * menu, until it is near. With a schedule or command set, the matching button reads as edit and
 * its icon is filled; otherwise it reads as add.
 */
function RowButtons({ saved, actions, isBusy }: RecipeRowProps) {
  const { formatMessage } = useIntl();
  const { schedule_cron: cron, slash_command: command } = saved;
  // Makes a click handler that passes on the recipe and not the click event. Since void discards a
  // returned promise, an action has to report its own failures.
  const does = (action: RowAction) => () => void action(saved);
  return (
    <div className="flex shrink-0 items-center gap-1">
      <IconButton
        label={formatMessage(command ? texts.editSlashCommand : texts.addSlashCommand)}
        className={command ? 'text-text-primary' : undefined}
        onClick={does(actions.editCommand)}
      >
        <SquareSlash aria-hidden fill={command ? 'var(--color-background-tertiary)' : 'none'} />
      </IconButton>
      <IconButton
        label={formatMessage(texts.useRecipe)}
        disabled={isBusy}
        onClick={does(actions.use)}
      >
        <Play aria-hidden />
      </IconButton>
      <IconButton
        label={formatMessage(texts.openInNewWindow)}
        onClick={does(actions.openInNewWindow)}
      >
        <ExternalLink aria-hidden />
      </IconButton>
      <IconButton label={formatMessage(texts.editRecipe)} onClick={does(actions.edit)}>
        <Pencil aria-hidden />
      </IconButton>
      <MenuButton label={formatMessage(texts.shareRecipe)} icon={Share2} className="size-7">
        <DropdownMenuItem onClick={does(actions.copyLink)}>
          {formatMessage(texts.copyDeeplink)}
        </DropdownMenuItem>
        <DropdownMenuItem onClick={does(actions.copyYaml)}>
          {formatMessage(texts.copyYaml)}
        </DropdownMenuItem>
        <DropdownMenuSeparator />
        <DropdownMenuItem onClick={does(actions.exportFile)}>
          {formatMessage(texts.exportToFile)}
        </DropdownMenuItem>
      </MenuButton>
      <IconButton
        label={formatMessage(cron ? texts.editSchedule : texts.addSchedule)}
        className={cron ? 'text-text-primary' : undefined}
        onClick={does(actions.editSchedule)}
      >
        <kindIcons.schedule aria-hidden fill={cron ? 'var(--color-background-tertiary)' : 'none'} />
      </IconButton>
      <IconButton label={formatMessage(texts.deleteRecipe)} onClick={does(actions.delete)}>
        <Trash2 aria-hidden />
      </IconButton>
    </div>
  );
}
