/*
 * Chooses between the files of the current project and a setup page for when the team or the
 * project is missing. Both are derived from the screen's state on each render, so creating or
 * selecting one replaces the setup page without further steps. The setup page adapts its text and
 * buttons to what the user may do, and its buttons only open dialogs on the screen.
 */
import { Building2, FolderPlus } from 'lucide-react';
import { useStore } from '../../../lib/store.ts';
import { Button } from '../../../shell/ui/Button.tsx';
import { EmptyState } from '../../../shell/ui/EmptyState.tsx';
import {
  canCreateTeams,
  canWrite,
  currentProject,
  currentTeam,
  type KnowledgeScreen,
  type KnowledgeState,
  placeOf,
} from '../knowledgeScreen.ts';
import { ProjectFilesView } from './ProjectFilesView.tsx';

interface FilesViewProps {
  screen: KnowledgeScreen;
  canStartReport: boolean;
  canReadWeCom: boolean;
}

/** The files of the current project, or the way to a first one. */
export function FilesView({ screen, canStartReport, canReadWeCom }: FilesViewProps) {
  const state = useStore(screen.state);
  const team = currentTeam(state);
  const project = currentProject(state);
  if (!team || !project) return <Setup screen={screen} canStartReport={canStartReport} />;
  // The key comes from placeOf(state): when it changes, React mounts a new view, so local state
  // from one place is not carried over to the next.
  return (
    <ProjectFilesView
      key={placeOf(state)}
      screen={screen}
      team={team}
      project={project}
      onImportReport={
        canStartReport || canWrite(team) ? () => screen.openDialog('report') : undefined
      }
      onOpenWeCom={canReadWeCom ? () => screen.showView('wecom') : undefined}
    />
  );
}

/**
 * The order of the tests matters: owners first, then other members, and only someone without a
 * team is asked about creating one.
 */
function describeSetup(state: KnowledgeState): string {
  const team = currentTeam(state);
  if (team?.role === 'owner') return '项目用于组织文件。创建后即可导入资料供团队检索。';
  if (team) return '请联系企业管理员创建项目。';
  if (canCreateTeams(state)) return '新建企业，或请企业管理员使用你的 Orvane 账号名将你加入企业。';
  return '请联系企业管理员，使用你的 Orvane 账号名将你加入企业。';
}

/**
 * Handles two situations at once. With a team the project is what is missing, and only an owner
 * gets a button for it; without one, the button depends on canCreateTeams.
 */
function Setup({ screen, canStartReport }: { screen: KnowledgeScreen; canStartReport: boolean }) {
  const state = useStore(screen.state);
  const team = currentTeam(state);
  // Returns a handler, so open('project') during rendering opens nothing until the click.
  const open = (dialog: KnowledgeState['dialog']) => () => screen.openDialog(dialog);
  return (
    <EmptyState
      icon={team ? FolderPlus : Building2}
      title={team ? '先新建一个项目' : '尚未加入企业'}
      className="h-full content-center"
      actions={
        <>
          {team?.role === 'owner' && (
            <Button size="sm" onClick={open('project')}>
              新建项目
            </Button>
          )}
          {!team && canCreateTeams(state) && (
            <Button size="sm" onClick={open('team')}>
              创建企业
            </Button>
          )}
          {canStartReport && (
            <Button variant="outline" size="sm" onClick={open('report')}>
              导入脱敏报表
            </Button>
          )}
        </>
      }
    >
      {describeSetup(state)}
    </EmptyState>
  );
}
