/*
 * Holds the catalog of assistants: the texts of their start screens, the ids of the skills they
 * use and ready prompts grouped by category. The `map` at the end completes each entry with the
 * instructions kept under its id, so they are read once, on import, and an app without its text
 * file makes the import fail. The market lists these entries and also looks up references in chats
 * here. A reference is good only while its revision equals the one in the entry, so raising
 * `revision` retires the references made before.
 */
import { instructionsOf } from './instructions.ts';

/**
 * Turns an object into a list of tasks: the key `写周报` becomes the title and its value the prompt.
 * The list keeps the order in which the keys are written, except that a key that is a whole
 * number, such as `2024`, would move to the front. Titles must differ within one call, as an
 * object holds one value for each key. Prompts are passed on untrimmed, and many end in a colon or
 * a line break where the user's own material is to follow, so keep that ending when changing one.
 */
const tasks = (prompts: { [title: string]: string }) =>
  Object.entries(prompts).map(([title, prompt]) => ({ title, prompt }));

/** Icons must be https addresses, which this service does not have; windows know a picture for each id. */
export const apps = [
  {
    id: 'office',
    revision: 2,
    title: '文书助手',
    description: '把零散的记录整理成周报、纪要、通知和邮件。',
    headline: '今天要写点什么？',
    placeholder: '贴入记录，或说明要写的文书',
    skills: ['weekly-report', 'meeting-brief', 'brand-voice', 'office-files'],
    categories: [
      {
        title: '汇报',
        tasks: tasks({
          写周报: '把下面的工作记录整理成一份周报，给直接上级看：\n',
          写会议纪要: '把下面的会议记录整理成纪要，列出决定、待办和未决问题：\n',
          写项目总结:
            '根据下面的材料写一份项目总结，800 字以内，说明目标是否达到、原因和下次怎样改进：\n',
        }),
      },
      {
        title: '沟通',
        tasks: tasks({
          写邮件: '帮我写一封简短的工作邮件。收件人、事由和希望对方做的事：\n',
          回复顾客:
            '帮我回复这位顾客。先说明能做什么，再说明时间和费用，语气真诚，不推卸责任。顾客的话和订单情况：\n',
          催办事项: '写一条催办消息，礼貌但明确，写清需要什么、最晚什么时候。事项：\n',
        }),
      },
      {
        title: '通知和制度',
        tasks: tasks({
          写通知: '写一份公司内部通知，让员工一眼看懂要做什么、什么时候做。内容：\n',
          写操作说明:
            '把下面的做法写成新同事也能照着完成的操作说明，一步一行，并注明容易出错的地方：\n',
        }),
      },
    ],
  },
  {
    id: 'data-studio',
    revision: 1,
    title: '数据分析',
    description: '读懂表格，找出变化和异常，写出有依据的结论。',
    headline: '想从数据里知道什么？',
    placeholder: '添加表格，再说说你的问题',
    skills: ['xlsx-audit', 'office-files'],
    categories: [
      {
        title: '先看一遍',
        tasks: tasks({
          检查表格: '检查附件中的表格有没有缺失、重复和异常，先不要修改原文件。',
          介绍这份数据: '说明附件中每张表、每一列是什么意思，并列出这份数据能回答的五个问题。',
        }),
      },
      {
        title: '分析',
        tasks: tasks({
          比较两期: '比较附件中最近两个月的数据，说明变化最大的三项和可能的原因，并附上计算口径。',
          找出重点商品:
            '按销售额和利润给附件中的商品分类，指出哪些要多备货、哪些该清仓，并说明依据。',
          分析退货:
            '统计附件中的退货：哪些商品退得多、什么原因、损失多少。退货少于 5 笔的不要下结论。',
        }),
      },
      {
        title: '做成报告',
        tasks: tasks({
          制作月报: '用附件中的数据做一份月报工作簿：第一页是结论，第二页是汇总，第三页保留明细。',
        }),
      },
    ],
  },
  {
    id: 'fact-check',
    revision: 1,
    title: '调研助手',
    description: '搜集公开资料，比较各方说法，注明出处。',
    headline: '想了解哪个话题？',
    placeholder: '输入要调研的问题',
    skills: ['research-brief', 'web-search'],
    categories: [
      {
        title: '了解',
        tasks: tasks({
          了解一个行业:
            '写一份两页的行业简报，包括规模、主要参与者、近一年的变化和新人最容易误解的地方。行业：',
          读懂一项政策: '说明这项政策从什么时候起、对哪些人有什么要求，并引用原文。政策名称：',
        }),
      },
      {
        title: '比较',
        tasks: tasks({
          比较产品: '从价格、功能、限制和售后四个方面比较下面几款产品，说明各自适合谁：',
          比较供应商: '根据公开资料比较下面几家供应商，列出需要当面确认的问题：',
        }),
      },
      {
        title: '核实',
        tasks: tasks({
          核实一个说法: '核实下面的说法是否属实，给出支持和反对的证据：',
        }),
      },
    ],
  },
  {
    id: 'brand-studio',
    revision: 3,
    title: '内容创作',
    description: '从选题到成稿，再配上插图，用于文章、短视频和商品页面。',
    headline: '这次写给谁看？',
    placeholder: '说说主题、读者和发布的平台',
    skills: ['brand-voice', 'video-shot', 'image-generation'],
    categories: [
      {
        title: '短视频',
        tasks: tasks({
          写带货脚本: '为下面的商品写一条 45 秒的竖屏短视频脚本，不需要露脸。商品资料：\n',
          写知识视频: '把下面的知识点写成一条 60 秒的口播视频脚本，让外行也能听懂：\n',
        }),
      },
      {
        title: '文章',
        tasks: tasks({
          想选题: '围绕下面的主题给出三个角度不同的选题，写明标题、核心观点和需要的素材：',
          改写文章: '把下面的文章改写成 500 字以内的短文，保留事实和数字：\n',
        }),
      },
      {
        title: '商品页面',
        tasks: tasks({
          写商品标题: '为下面的商品写五个标题，包含顾客常搜的词，不用绝对化用语：\n',
          写卖点: '把下面的参数改写成顾客看得懂的五个卖点，每个写明对应的参数：\n',
        }),
      },
    ],
  },
  {
    id: 'sorvel',
    revision: 1,
    title: 'Sorvel 创作',
    description: '策划画面和分镜，再用自己的 Sorvel 账号生成图片和视频。',
    headline: '想拍出什么画面？',
    placeholder: '说说用途、画面和时长',
    skills: [],
    categories: [
      {
        title: '策划',
        tasks: tasks({
          写分镜: '把下面的故事写成 6 个镜头的分镜，每个镜头写明画面、景别和秒数：\n',
          写画面提示词: '为下面的画面写一段图片提示词，说明主体、光线、构图和风格：\n',
        }),
      },
      {
        title: '生成',
        tasks: tasks({
          生成产品图: '在我的 Sorvel 项目里生成一张产品图。项目编号和画面：\n',
          生成短视频: '在我的 Sorvel 项目里生成一段 5 秒的横屏视频。项目编号和画面：\n',
        }),
      },
    ],
  },
].map((app) => ({ ...app, icon: '', instructions: instructionsOf(app.id) }));
