/*
 * Lists the teams whose space can be opened and leads to the chosen one, optionally to make a
 * folder there. The teams come with the dialog's entry in the state, so nothing is fetched here.
 * An empty list offers the way to enterprise management instead.
 */
import type { EnterpriseTeam } from '../../../../shared/enterprise.ts';
import { kindIcons } from '../../../shell/kindIcons.ts';
import { Button } from '../../../shell/ui/Button.tsx';
import { DialogFooter } from '../../../shell/ui/Dialog.tsx';
import { DialogFrame } from '../../../shell/ui/DialogFrame.tsx';
import type { Library } from '../library.ts';

interface TeamChooserProps {
  library: Library;
  teams: readonly EnterpriseTeam[];
  createFolder: boolean;
}

/**
 * Having no teams outranks createFolder, as there is no place to make a folder in.
 */
function describe(hasTeams: boolean, createFolder: boolean): string {
  if (!hasTeams) return '暂无可用团队，请先创建企业或联系管理员开通权限。';
  return createFolder
    ? '选择团队后，在团队根目录新建资料文件夹。'
    : '选择团队后，可在团队空间浏览文件或使用新建和上传。';
}

/** Leads to the space of a team. */
export function TeamChooser({ library, teams, createFolder }: TeamChooserProps) {
  // Closes the dialog and brings the file view forward in one change, then selects the team. The
  // createFolder wish travels along with the team's id, name and role.
  function choose({ id, name, role }: EnterpriseTeam) {
    // The space may be open already, behind a web page or the enterprise's knowledge.
    library.change({ dialog: undefined, destination: { kind: 'files' } });
    library.selectTeam({ id, name, role, createFolder });
  }
  return (
    <DialogFrame
      title={createFolder ? '新建团队资料' : '团队资料'}
      description={describe(teams.length > 0, createFolder)}
      className="sm:max-w-[440px]"
      onClose={library.closeDialog}
    >
      <ul className="grid gap-2">
        {teams.map((team) => (
          <li key={team.id}>
            <Button variant="outline" className="w-full justify-start" onClick={() => choose(team)}>
              <kindIcons.team aria-hidden />
              <span className="truncate">
                {team.name} · {team.role === 'reader' ? '可查看' : '可编辑'}
              </span>
            </Button>
          </li>
        ))}
      </ul>
      {teams.length === 0 && (
        <DialogFooter>
          <Button
            onClick={() => {
              // Closes the dialog before leaving, and opens the enterprise view without naming a
              // document.
              library.closeDialog();
              library.openEnterprise();
            }}
          >
            管理企业
          </Button>
        </DialogFooter>
      )}
    </DialogFrame>
  );
}
