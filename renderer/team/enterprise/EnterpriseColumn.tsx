import { Plus } from 'lucide-react';
import { useStore } from '../../lib/store.ts';
import { classes } from '../../shell/classes.ts';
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

/** The choice of an enterprise and of one of its projects. In little room it lies above the view. */
export function EnterpriseColumn({ screen }: { screen: KnowledgeScreen }) {
  const state = useStore(screen.state);
  const team = currentTeam(state);
  const project = currentProject(state);
  const locked = isLocked(state);
  const teams = state.listing?.teams ?? [];
  return (
    <nav
      aria-label="企业和项目"
      className="flex max-h-44 shrink-0 flex-col gap-1 border-b p-3 @2xl:max-h-none @2xl:w-52 @2xl:border-r @2xl:border-b-0"
    >
      <div className="flex min-h-7 items-center justify-between pl-1">
        <h2 className="text-xs text-text-secondary">企业</h2>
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
      <Select
        aria-label="当前企业"
        className="text-sm"
        placeholder="暂无企业"
        disabled={locked || !team}
        value={team?.id ?? null}
        options={teams.map(({ id, name }) => ({ value: id, label: name }))}
        onValueChange={screen.selectTeam}
      />
      {team && (
        <>
          <p className="px-1 text-xs text-text-tertiary">{enterpriseRoleLabels[team.role]}</p>
          <div className="mt-1 flex min-h-7 items-center justify-between pl-1">
            <h2 className="text-xs text-text-secondary">项目</h2>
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
          {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- the keys are those of its buttons */}
          <ul
            aria-label="项目列表"
            className="-mx-1 min-h-0 overflow-y-auto px-1"
            onKeyDown={(event) => moveByArrows(event, 'button')}
          >
            {team.projects.length === 0 && (
              <li className="px-1 text-xs text-text-tertiary">还没有项目</li>
            )}
            {team.projects.map(({ id, name, documents }) => (
              <li key={id}>
                <button
                  type="button"
                  aria-current={id === project?.id || undefined}
                  disabled={locked}
                  className={classes(
                    'flex h-8 w-full items-center gap-2 rounded-md px-2 text-left',
                    'hover:bg-background-secondary aria-[current]:bg-background-tertiary',
                  )}
                  onClick={() => screen.selectProject(id)}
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
        </>
      )}
    </nav>
  );
}
