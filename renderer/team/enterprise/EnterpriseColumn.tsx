/*
 * Lets the user choose the current enterprise and one of its projects, and shows the account's
 * role there. What it shows comes from the screen's store, and a choice goes back through
 * `selectTeam` or `selectProject`, so nothing is kept here. Both choices pass through
 * `closeLibraryForm` first, while the two add buttons open their dialog directly and leave a form
 * below as it is. Without a current enterprise the select is disabled and the whole project group
 * is absent. Adding a project is offered to an owner alone.
 */
import { Plus } from 'lucide-react';
import { useStore } from '../../lib/store.ts';
import { closeLibraryForm } from '../../shell/navigation/unsavedEdits.ts';
import { moveByArrows } from '../../shell/ui/arrowKeys.ts';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import { Select } from '../../shell/ui/Select.tsx';
import { enterpriseRoleLabels } from './enterpriseTexts.ts';
import {
  canCreateTeams,
  currentProject,
  currentTeam,
  isLocked,
  type KnowledgeScreen,
} from './knowledgeScreen.ts';

/** One line in little room; else a heading with its button, and the rest below them. */
const group = 'flex min-w-0 items-center gap-x-2 gap-y-1 @4xl:flex-wrap';
/**
 * In a wide container the heading takes the free room of the first line, which pushes the add
 * button to its end. What carries `order-1` and `basis-full` then wraps below both, although it
 * stands before the button in the markup.
 */
const heading = 'text-xs text-text-secondary @4xl:flex-1 @4xl:px-2';

/** The choice of an enterprise and of one of its projects. In little room it lies above the view. */
export function EnterpriseColumn({ screen }: { screen: KnowledgeScreen }) {
  const state = useStore(screen.state);
  const team = currentTeam(state);
  // Only its button gets `aria-current`. The others get undefined and not false, because React
  // would write out the text "false", and the `aria-[current]` style matches as soon as the
  // attribute is there.
  const project = currentProject(state);
  // One lock disables the select, the project buttons and both add buttons together, so no choice
  // can change under a running task.
  const locked = isLocked(state);
  // Without a listing there are no options, and the select falls back to its placeholder with the
  // value null.
  const teams = state.listing?.teams ?? [];
  return (
    <nav
      aria-label="企业和项目"
      className="grid shrink-0 content-start gap-2 border-b px-4 py-2.5 in-[[role=dialog]]:px-0 @4xl:w-56 @4xl:gap-4 @4xl:overflow-y-auto @4xl:border-r @4xl:border-b-0 @4xl:px-3"
    >
      <div className={group}>
        <h2 className={heading}>企业</h2>
        <Select
          aria-label="当前企业"
          className="h-8 flex-1 basis-0 text-sm @4xl:order-1 @4xl:basis-full"
          placeholder="暂无企业"
          disabled={locked || !team}
          value={team?.id ?? null}
          options={teams.map(({ id, name }) => ({ value: id, label: name }))}
          onValueChange={(id) => void closeLibraryForm(() => screen.selectTeam(id))}
        />
        {team && (
          <p className="text-xs text-text-tertiary @4xl:order-1 @4xl:basis-full @4xl:px-2">
            {enterpriseRoleLabels[team.role]}
          </p>
        )}
        {canCreateTeams(state) && (
          <IconButton
            label="创建企业"
            aria-label="添加企业"
            disabled={locked}
            onClick={() => screen.openDialog('team')}
          >
            <Plus aria-hidden />
          </IconButton>
        )}
      </div>
      {team && (
        <div className={group}>
          <h2 className={heading}>项目</h2>
          {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- the keys are those of its buttons */}
          <ul
            aria-label="项目列表"
            className="-m-1 flex max-h-18 flex-1 basis-0 flex-wrap gap-1 overflow-y-auto p-1 @4xl:order-1 @4xl:block @4xl:max-h-none @4xl:basis-full"
            onKeyDown={(event) => moveByArrows(event, 'button')}
          >
            {team.projects.length === 0 && (
              <li className="text-xs text-text-tertiary @4xl:px-2">还没有项目</li>
            )}
            {team.projects.map(({ id, name, documents }) => (
              <li key={id} className="max-w-full">
                <button
                  type="button"
                  aria-current={id === project?.id || undefined}
                  disabled={locked}
                  className="flex h-8 w-full items-center gap-2 rounded-md px-2 text-left hover:bg-background-secondary aria-[current]:bg-background-tertiary"
                  onClick={() => void closeLibraryForm(() => screen.selectProject(id))}
                >
                  <span className="min-w-0 flex-1 truncate" title={name}>
                    {name}
                  </span>
                  <span className="text-xs text-text-tertiary tabular-nums">
                    {documents.length}
                  </span>
                </button>
              </li>
            ))}
          </ul>
          {team.role === 'owner' && (
            <IconButton
              label="新建项目"
              aria-label="添加项目"
              disabled={locked}
              onClick={() => screen.openDialog('project')}
            >
              <Plus aria-hidden />
            </IconButton>
          )}
        </div>
      )}
    </nav>
  );
}
