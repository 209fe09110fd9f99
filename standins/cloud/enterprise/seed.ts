/*
 * Fills a state with one enterprise that has three members, two projects, a history and a filled
 * wallet. The documents come from text files, and the import entries of the history are derived
 * from them, so both tell the same story. A flag in the state lets this happen once. The team is
 * completed first, then added to the others, and its wallet is credited last.
 */
import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Service } from '../contract.ts';
import { DEMO_EDITOR_ID, DEMO_ID } from '../state.ts';
import { allTeams, newTeam, type Project } from './teams.ts';

const SHARED_POINTS = 5_000;
const DAY_S = 86_400;

/** Each text lies in `documents/`. */
const projects = [
  {
    name: '产品资料',
    documents: [
      ['overview', '晴桌产品总览与型号对照', '晴桌产品手册 2026.pdf'],
      ['prices', '价格、套装与企业采购', '价格表 2026 年下半年.xlsx'],
      ['desk', '升降桌 D3 安装与使用', 'D3 安装手册.docx'],
      ['lamp', '台灯 L2 参数与故障排查', 'L2 使用说明.pdf'],
      ['warranty', '保修与维修政策', '售后政策 2026.docx'],
      ['delivery', '配送、上门安装与签收', '物流服务说明.docx'],
    ],
  },
  {
    name: '客服话术',
    documents: [
      ['replies-returns', '退换货答复', '客服话术 · 退换货.docx'],
      ['replies-delivery', '催发货与物流异常答复', '客服话术 · 物流.docx'],
      ['replies-complaints', '投诉处理与补偿权限', '客服话术 · 投诉.docx'],
    ],
  },
] as const;

/** One enterprise that works with everything, the first time this state is opened. */
export function seedEnterprise(service: Service): void {
  // Without the demonstration owner nothing happens and the flag stays false, so a later call can
  // still do the work.
  const { state, now } = service;
  const seeded = state.section('seeded', { enterprise: false });
  const owner = state.accountOfId(DEMO_ID);
  if (seeded.enterprise || !owner) return;
  // An account that is already there is used again, for instance when an earlier run stopped at a
  // document file it could not read.
  const reader =
    state.findAccount('demo-reader') ?? state.createAccount('demo-reader', 'orvane-demo');
  // In seconds, as the times of a team are, while now() counts milliseconds. Everything below is
  // dated from this point, 30 days back.
  const begun = Math.floor(now() / 1_000) - 30 * DAY_S;
  const team = newTeam(randomUUID(), '示例科技', owner);
  team.members.push(
    { accountId: DEMO_EDITOR_ID, role: 'editor' },
    { accountId: reader.id, role: 'reader' },
  );
  // Uploads are two days apart: the first document of a project dates from day 2, the sixth from
  // day 12, so none lies in the future. Editor and owner take turns, beginning with the editor.
  // The index starts anew in each project, so documents of both share their times.
  team.projects = projects.map(({ name, documents }): Project => ({
    id: randomUUID(),
    name,
    documents: documents.map(([file, title, source], index) => ({
      id: randomUUID(),
      title,
      source,
      text: readFileSync(join(import.meta.dirname, 'documents', `${file}.txt`), 'utf8').trim(),
      revision: 1,
      uploadedBy: index % 2 === 0 ? DEMO_EDITOR_ID : DEMO_ID,
      uploadedAt: begun + (index + 1) * 2 * DAY_S,
    })),
  }));
  const history = [
    ...team.projects.flatMap(({ documents }) =>
      documents.map(({ uploadedBy, uploadedAt }) => {
        return { accountId: uploadedBy, action: 'import', at: uploadedAt };
      }),
    ),
    ...['member', 'member', 'transfer', 'project', 'project', 'create'].map((action, index) => {
      // The actions are listed newest first, a minute apart: the last one, `create`, lies 300
      // seconds before the first, so the enterprise is founded before anything else happens to it.
      return { accountId: DEMO_ID, action, at: begun - index * 60 };
    }),
  ];
  // The history must be newest first, because recordChange puts new entries at the front and cuts
  // off the end.
  team.history = history.toSorted((one, other) => other.at - one.at);
  allTeams(service).push(team);
  seeded.enterprise = true;
  state.credit(team.wallet, SHARED_POINTS, 'seed');
}
