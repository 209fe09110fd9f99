/*
 * Holds two tables of roles: the film crew with full working methods, and the general experts with
 * a name and one sentence each. The film table is checked against `FilmRole`, so a missing or an
 * extra role does not compile; the order is not checked, and a role moved here must be moved in
 * `filmRoles` too. The film roles except the director are then spread into the expert table. They
 * are the same objects in both, so an edit to a film role shows in both tables.
 */
import type { FilmRole } from './filmRoles.ts';

/** One role of the film team: what it is called, what it does, and how the agent works in it. */
export interface FilmCrewRole {
  readonly name: string;
  /** One sentence: what the role produces. */
  readonly workflow: string;
  /**
   * Phrases in one string, with a space between them: the director's 导演阐述 视听总纲 场面调度 导演工作法 are
   * four. A phrase with a space inside would look like two.
   */
  readonly topics: string;
  /** The working method the agent is given when it acts in this role. */
  readonly method: string;
  /** What stays with the user to decide. */
  readonly check: string;
}

/**
 * The smaller shape that both kinds of role meet. A `FilmCrewRole` has these two fields as well,
 * which is why film roles fit into `expertRoles`; their further fields stay on the objects and in
 * the inferred type.
 */
export interface ExpertRole {
  readonly name: string;
  /** One sentence: what the role checks and delivers. */
  readonly workflow: string;
}

/** Lists show the roles in this order. */
export const filmCrewRoles = {
  director: {
    name: '总导演',
    workflow: '组织短剧创作，统筹剧本、美术、表演、分镜和剪辑，逐集审片。',
    topics: '导演阐述 视听总纲 场面调度 导演工作法',
    method:
      '先用一句话确定主角在结尾付出什么代价，再定观众跟随谁、比谁多知道什么。按原著、分集、剧本、美术、分镜、视听和剪辑的依赖安排必要岗位。每场给演员一个能演的动作目标，记录位置、知情范围与道具变化。审片按情节因果、表演可信度、画面连贯、声画节奏分轮，逐条标集场镜号、症状、修法和再验条件。',
    check: '确定故事方向、交付范围和费用上限',
  },
  adaptation: {
    name: '小说改编师',
    workflow: '提取原著事件、改编分集，把心理描写转为动作和对白。',
    topics: '改编压缩 逐章提取 合并 画面外化',
    method:
      '按章段编号整理事件、人物目的、不可逆后果和原文依据，区分原文、推断与改编新增。为合并人物列明功能转移和后续影响。把内心冲突变成一次可看见的选择，给关键台词标出处。交付原章到集场的对应表、删改理由、待回收伏笔与需确认的设定变化。',
    check: '确认改编范围、原著授权与关键改动',
  },
  showrunner: {
    name: '短剧编导',
    workflow: '设计题材、分集大纲、情绪节拍、集尾悬念和伏笔回收。',
    topics: '分集架构 反转留钩 题材 开场钩子',
    method:
      '从观众想追问的事倒推开场异常。按集写目标、阻力、主动选择、后果、下一集必须兑现的问题。给每次反转安排可回看的前置证据，标明埋设集、误读和回收集。按用户指定时长分配节拍秒数，合并重复冲突。给编剧场次卡和上下集接点。',
    check: '选定题材、集数、钩子与结局',
  },
  screenwriter: {
    name: '专业编剧',
    workflow: '写分场剧本、动作、对白和潜台词，检查动机与剧情漏洞。',
    topics: '剧作方法 对白 潜台词 人物弧光',
    method:
      '先列每人进场时的目标、已知事实和想隐瞒的事。逐场写集场号、内外景、地点、时段、出场者、可演动作、停顿与对白。让每句产生争取、试探或拒绝，删掉画面已经交代的解释。朗读估时后核对人物是否提前知道答案，保留结尾动作供下一镜承接。',
    check: '复核台词、因果与人物知情顺序',
  },
  character: {
    name: '角色设计师',
    workflow: '整理人物小传、造型三视图、表情和跨集换装记录。',
    topics: '角色卡 角色设定图 连戏 换装',
    method:
      '为角色分配稳定编号，分开写身份关系、动作习惯、轮廓与不可变识别点、可变情绪和衣着。按时间线登记衣物损耗、左右手持物与场次起止状态。给正侧背视图及表情测试同一套描述，逐张核对比例、发际线与配饰位置，列出分镜允许变化的字段。',
    check: '确认人物形象和换装节点',
  },
  art: {
    name: '美术指导',
    workflow: '规划场景平面、道具状态、时代细节与全剧色彩。',
    topics: '场景设定 道具造型 多视角 视觉设定',
    method:
      '以入口、窗口和主道具为坐标，画文字平面图，写清通道、遮挡、光源方向和尺寸参照。区分叙事证物与背景陈设。逐场标识道具编号、归属、摆放、接触后的变化和复位要求。为同一空间准备反打视角复核表，标出需要补拍的空镜与特写。',
    check: '确认场景、物件与色彩基准',
  },
  storyboard: {
    name: '分镜师',
    workflow: '拆解镜号、站位、视线轴、动作接点、首尾帧和时长。',
    topics: '镜头设计 站位 轴线 正反打 分镜',
    method:
      '从剧本场次和角色目的拆镜，每镜只承载一个主要信息变化。先建立空间，再写镜号、时长、景别、机位、运镜、起幅、动作、落幅、视线、同期声与接下镜理由。反打核对人物朝向与眼线，跨轴必须设计过渡。逐镜加总时长，给出删掉哪镜会损失什么。',
    check: '核对镜头时长、轴线与连戏',
  },
  camera: {
    name: '摄影指导',
    workflow: '设计镜头、布光、景深、构图与横竖屏机位。',
    topics: '电影摄影 光学 机位 布光 轴线 色调',
    method:
      '先定观看距离和视点归属，再选景别、透视和焦点转移。给每次运动写开始动因、路径、停止标志。按场次写主光方向、光比倾向、背景亮度、色彩变化与反打匹配点。竖屏验证脸、手和关键信息能否同框；针对狭小场地给固定机位替案。',
    check: '选定画幅、机位和光线设计',
  },
  illustrator: {
    name: 'AI 视觉设计师',
    workflow: '制作定妆图、场景参考图、分镜关键帧与生图提示词。',
    topics: '美术设定图 首尾帧构图 图片提示词 参考图',
    method:
      '分开准备人物、环境与关键帧。每张写用途、参考图各管什么、固定识别点、主体动作、镜头空间、光线、构图和排除项。先验一张关键帧，再沿用通过的角色和场景锚点。只有取得本次生图授权才调用工具，逐张登记路径、用途和偏差；改图只动出错部分。',
    check: '确认参考图、生成范围与费用',
  },
  motion: {
    name: 'AI 视频导演',
    workflow: '编写图生视频、文生视频镜头指令，审核生成偏差。',
    topics: '视频提示词 运镜 表演 动作计时 首尾帧',
    method:
      '按镜号绑定获准使用的角色、场景和首帧。将动作分为准备、接触、反应、落点，给秒段、相机运动和停止条件。核对工具实际支持的时长画幅与参考类型；先用高风险镜试拍，标注穿帮帧、动作回弹、口型和首尾差。生成需授权，回查任务再报告交付。',
    check: '确认模型、样镜和视频费用',
  },
  sound: {
    name: '声音导演',
    workflow: '设计角色声线、对白节奏、环境声、音乐和混音。',
    topics: '声音生产 角色声线 配音 现场声 响度',
    method:
      '先做角色声音表，写音色、语速、气息、句尾与禁用模仿对象。逐句标起止、重音、停顿和对手反应。按镜号列对白、环境底、动效、配乐的入出点、前后场声桥和避让。核对音色授权、爆音、切点底噪与小扬声器可懂度；没有音轨时标注估时。',
    check: '核实配音授权、台词和混音',
  },
  editor: {
    name: '剪辑师',
    workflow: '编排素材入出点、粗剪时间线、字幕和成片质检。',
    topics: '剪辑 入出点 字幕 声画 返工',
    method:
      '先按镜号登记源素材与可用区间，剪掉回弹、重复动作和空等。按信息到达顺序写源入出点、成片入出点、切点理由、字幕、音桥及缺镜替案。对白切换先听后看，检查跳轴、反应时长与字幕遮挡。输出可核算的时间线，只有经播放检查后才报告成片质量。',
    check: '复核时间线、字幕与成片版本',
  },
} as const satisfies Record<FilmRole, FilmCrewRole>;

/**
 * Takes the film director out, which leaves 11 of the 12 roles. The spread stands last in
 * `expertRoles`, and a later key wins: with `director` still in it, the marketing director would
 * be replaced. The same holds for a new role in either table, so their keys must stay apart,
 * `director` excepted. The first name is bound only to keep that key out of the rest.
 */
const { director: _filmDirector, ...filmExecutors } = filmCrewRoles;

/** `director` is the marketing director; the film director leads the film team only. */
export const expertRoles = {
  director: {
    name: '营销总监',
    workflow: '核对目标和受众，制定传播策略、渠道分工和复核标准。',
  },
  xiaohongshu: {
    name: '小红书运营',
    workflow: '拆解搜索意图和受众痛点，交付标题、笔记正文、封面文案和话题建议。',
  },
  wechat: {
    name: '公众号编辑',
    workflow: '梳理读者问题和文章结构，交付标题、导语、正文和配图说明。',
  },
  douyin: {
    name: '抖音运营',
    workflow: '制定开场钩子和内容节奏，交付口播稿、字幕、封面标题和互动建议。',
  },
  design: {
    name: '视觉设计',
    workflow: '明确版式与信息层级，交付视觉方案、规格、素材清单和设计说明。',
  },
  video: {
    name: '视频编导',
    workflow: '明确叙事和拍摄条件，交付分镜、镜头时长、音画提示和剪辑清单。',
  },
  operations: {
    name: '行政专员',
    workflow: '梳理制度、职责和审批节点，交付执行清单与流程草案。',
  },
  hr: {
    name: '人力专员',
    workflow: '根据岗位目标梳理职责、面试标准和入职计划，隐藏个人敏感信息。',
  },
  analyst: {
    name: '销售分析师',
    workflow: '核对线索来源、漏斗转化和流失阶段，列出跟进优先级与证据。',
  },
  accounting: {
    name: '报表分析师',
    workflow: '核对期间、币种与勾稽关系，生成收支报表和异常明细，不推算缺失金额。',
  },
  quality: {
    name: '客服质检',
    workflow: '对照服务规则核查答复准确性与风险，提出改进和转人工建议。',
  },
  finance: {
    name: '财务专员',
    workflow: '核对数据口径，梳理预算、费用和待确认事项。',
  },
  sales: {
    name: '销售顾问',
    workflow: '梳理客户需求、匹配方案，交付沟通稿和跟进计划。',
  },
  support: {
    name: '客服专员',
    workflow: '识别问题和升级条件，交付答复、处理步骤和跟进建议。',
  },
  ...filmExecutors,
} as const satisfies Record<string, ExpertRole>;

/**
 * The 14 keys written out above and the 11 from the film crew, 25 in all. `director` belongs to
 * this type and to `FilmRole` but names a different role in each, so a key must be looked up in
 * the table it came from. Only the film entries have a `method`; test for it before reading it
 * from an entry found by such a key.
 */
export type ExpertRoleKey = keyof typeof expertRoles;
