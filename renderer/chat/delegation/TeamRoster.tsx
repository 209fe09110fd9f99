/*
 * Lists a team's members in a disclosure, each with a portrait, a name and a short line of work
 * looked up by role. A team without members gets a sentence that only the director can be spoken
 * to.
 */
import { EmployeePortrait } from '../../team/EmployeePortrait.tsx';
import type { TeamMember } from '../../team/expertTeams.ts';
import { Disclosure } from '../../shell/ui/Disclosure.tsx';

/**
 * The keys are the role values of the members. The type accepts any string, so a role missing here
 * raises no type error: its lookup gives undefined, and the row shows just the name above an empty
 * line.
 */
const teamRoleDescriptions: Readonly<Record<string, string>> = {
  director: '统筹协作与交付',
  xiaohongshu: '笔记策划与种草',
  wechat: '选题与图文编辑',
  douyin: '短视频策划与运营',
  design: '品牌视觉与配图',
  video: '视频脚本与剪辑',
  finance: '报表与预算分析',
  accounting: '账务核对与复核',
  operations: '制度与流程管理',
  hr: '招聘与入职培训',
  sales: '客户跟进与成交',
  analyst: '销售数据与预测',
  support: '咨询答复与跟进',
  quality: '服务质检与投诉处理',
  adaptation: '原著拆解与改编',
  showrunner: '剧情节奏与调度',
  screenwriter: '剧本与对白',
  character: '人物设定与造型',
  art: '场景与色彩基调',
  storyboard: '镜头拆解与画面设计',
  camera: '构图、光线与运镜',
  illustrator: '角色与场景出图',
  motion: '画面动态与视频生成',
  sound: '配音、音乐与音效',
  editor: '剪辑节奏与成片',
};

interface TeamRosterProps {
  members: readonly TeamMember[];
  defaultOpen: boolean;
}

export function TeamRoster({ members, defaultOpen }: TeamRosterProps) {
  // Answered ahead of the disclosure, so the notice is visible without unfolding anything,
  // whatever defaultOpen says.
  if (members.length === 0) {
    return (
      <p className="text-text-secondary">当前仅总监可用。可先与总监讨论，增加成员后再派发任务。</p>
    );
  }
  return (
    <div>
      <Disclosure summary="团队成员" defaultOpen={defaultOpen}>
        <ul className="mt-1 grid grid-cols-2 gap-2">
          {members.map(({ id, name, role, expertise }) => (
            <li key={id} title={expertise} className="flex min-w-0 items-center gap-2">
              <EmployeePortrait role={role} employeeId={id} size={38} />
              <span className="grid">
                <b className="truncate">{name}</b>
                <span className="truncate text-xs text-text-secondary">
                  {teamRoleDescriptions[role]}
                </span>
              </span>
            </li>
          ))}
        </ul>
      </Disclosure>
    </div>
  );
}
