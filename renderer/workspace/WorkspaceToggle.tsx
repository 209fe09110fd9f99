/*
 * Draws the button that toggles the workspace panel, though its press may lead to the team
 * instead. The outer component takes the workspace from its context and draws nothing without one,
 * so the inner one can read the store without a check.
 */
import { PanelRight } from 'lucide-react';
import { memo, use } from 'react';
import { useStore } from '../lib/store.ts';
import { IconButton } from '../shell/ui/IconButton.tsx';
import { DelegationContext, TeamContext } from './delegation.ts';
import type { Workspace } from './workspace.ts';
import { WorkspaceContext } from './workspaceContext.ts';

function Toggle({ workspace }: { workspace: Workspace }) {
  const visible = useStore(workspace.state, (state) => state.visible);
  const hasTeam = use(TeamContext) !== undefined;
  const hasJobs = use(DelegationContext).attempts.size > 0;
  // With a team or at least one delegation attempt, a press on a still unused workspace shows the
  // team; otherwise it toggles.
  return (
    <IconButton
      label={hasTeam ? '团队分工、文件与浏览器' : '文件与浏览器'}
      aria-label="文件与浏览器"
      data-workspace-toggle
      aria-pressed={visible}
      className="ml-auto"
      onClick={() =>
        (hasTeam || hasJobs) && workspace.isUnused ? workspace.showTeam() : workspace.toggle()
      }
    >
      <PanelRight aria-hidden />
    </IconButton>
  );
}

/** Shows and hides the panel, from the end of the chat's title band. */
export const WorkspaceToggle = memo(function WorkspaceToggle() {
  const workspace = use(WorkspaceContext);
  return workspace && <Toggle workspace={workspace} />;
});
