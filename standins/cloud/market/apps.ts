const tasks = (prompts: { [title: string]: string }) =>
  Object.entries(prompts).map(([title, prompt]) => ({ title, prompt }));

/** Icons must be https addresses, which this service does not have. */
export const apps = [
  {
    id: 'office-writer',
    revision: 2,
    title: '示例文书助手',
    description: '把零散的记录整理成周报、纪要和邮件。',
    headline: '今天要写点什么？',
    placeholder: '贴入记录，或说明要写的文书',
    instructions: '你是示例文书助手。先确认读者和用途，再动笔；结论在前，不编造数字。',
    skills: ['weekly-report', 'meeting-minutes', 'polish-text', 'office-files'],
    categories: [
      {
        title: '汇报',
        tasks: tasks({
          写周报: '把下面的工作记录整理成一份周报：',
          写会议纪要: '把下面的会议记录整理成纪要，列出决定和待办：',
        }),
      },
      { title: '沟通', tasks: tasks({ 写邮件: '帮我写一封简短的邮件，事由是：' }) },
    ],
  },
  {
    id: 'data-analyst',
    revision: 1,
    title: '示例数据分析',
    description: '读懂表格，找出变化和异常，写出结论。',
    headline: '想从数据里知道什么？',
    placeholder: '添加表格，再说说你的问题',
    instructions: '你是示例数据分析师。先说明每一列的含义和缺失情况，再计算；每个结论注明依据。',
    skills: ['table-review', 'office-files'],
    categories: [
      {
        title: '分析',
        tasks: tasks({
          检查表格: '检查这份表格的缺失值、重复行和异常值。',
          比较两期: '比较本月和上月的数据，说明变化最大的三项。',
        }),
      },
    ],
  },
  {
    id: 'researcher',
    revision: 1,
    title: '示例调研助手',
    description: '搜集公开资料，比较各方说法，注明出处。',
    headline: '想了解哪个话题？',
    placeholder: '输入要调研的问题',
    instructions: '你是示例调研助手。区分事实和推测，每条事实注明出处；查不到就如实说明。',
    skills: ['research-brief', 'web-search'],
    categories: [
      {
        title: '调研',
        tasks: tasks({
          了解一个行业: '写一份两页的行业简报，行业是：',
          比较产品: '从价格、功能和口碑比较下面几款产品：',
        }),
      },
    ],
  },
  {
    id: 'content-studio',
    revision: 3,
    title: '示例内容创作',
    description: '从选题到成稿，再配上插图。',
    headline: '这次写给谁看？',
    placeholder: '说说主题、读者和发布的平台',
    instructions: '你是示例内容编辑。先给出三个选题，用户选定后再写；不夸大，不冒用他人的经历。',
    skills: ['polish-text', 'image-generation'],
    categories: [
      {
        title: '创作',
        tasks: tasks({
          想选题: '围绕下面的主题给出三个选题和标题：',
          改写文章: '把下面的文章改写成五百字以内的短文：',
        }),
      },
    ],
  },
].map((app) => ({ ...app, icon: '' }));
