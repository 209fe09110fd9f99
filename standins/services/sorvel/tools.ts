import { type Fields, Refusal, type SorvelAccount } from './account.ts';
import { humanTools } from './humanTools.ts';

export interface SorvelTool {
  description: string;
  /** Changes nothing. */
  reads?: true;
  /** The names of its arguments. */
  takes?: readonly string[];
  run: (args: Fields, account: SorvelAccount) => unknown;
}

const record = (value: unknown) => (value ?? {}) as Fields;

function changeStory(status: string): SorvelTool['run'] {
  return ({ task_id }, { tasks }) => {
    const task = tasks.get(String(task_id));
    if (!task) throw new Refusal(404, '任务不存在');
    task['status'] = status;
    return { task_id, status };
  };
}

const storyControl = { takes: ['task_id', 'confirmed'] };

const canvasTools: Record<string, SorvelTool> = {
  canvas: {
    description: '读取画布',
    reads: true,
    takes: ['project_id'],
    run: ({ project_id }) => ({ project_id, nodes: [], metadataHash: 'h1' }),
  },
  canvas_preview: {
    description: '预览画布操作',
    reads: true,
    takes: ['project_id', 'operations'],
    run: () => ({ operationId: 'op-1', baseMetadataHash: 'h1', changes: 1 }),
  },
  canvas_patch: {
    description: '提交预览过的画布操作',
    takes: ['project_id', 'operation_id', 'base_metadata_hash', 'operations', 'confirmed'],
    run: ({ operation_id: operationId }) => ({ operationId, metadataHash: 'h2' }),
  },
  canvas_acquire: {
    description: '取得画布编辑锁',
    takes: ['project_id', 'session_id'],
    run: ({ session_id }) => ({ session_id }),
  },
  canvas_heartbeat: {
    description: '保持画布编辑锁',
    takes: ['project_id', 'session_id'],
    run: ({ session_id }) => ({ session_id }),
  },
  canvas_release: {
    description: '释放画布编辑锁',
    takes: ['project_id', 'session_id'],
    run: ({ session_id }) => ({ session_id }),
  },
};

const storyTools: Record<string, SorvelTool> = {
  story_estimate: {
    description: '估算故事成片的费用',
    reads: true,
    takes: ['params'],
    run: ({ params }, account) => ({
      totalCost: account.findModel(record(params)['video_model_config_id']).price * 6,
    }),
  },
  story_job: {
    description: '查询故事成片任务',
    reads: true,
    takes: ['task_id'],
    run: ({ task_id }, { tasks }) => {
      const job = tasks.get(String(task_id));
      if (!job) throw new Refusal(404, '任务不存在');
      return job;
    },
  },
  story_start: {
    description: '把故事做成影片',
    takes: ['payload', 'confirmed'],
    run: ({ payload }, { tasks, balance }) => {
      const { video_model_config_id: model, ratio, resolution } = record(payload);
      const task_id = `story-${tasks.size + 1}`;
      tasks.set(task_id, {
        task_id,
        status: 'running',
        current_model_config_id: model,
        config: { ratio, resolution },
        total_duration: 60,
        segments: [
          { index: 0, status: 'completed' },
          { index: 1, status: 'failed' },
        ],
      });
      return { task_id, balance };
    },
  },
  story_pause: { description: '暂停故事成片', ...storyControl, run: changeStory('paused') },
  story_resume: { description: '继续故事成片', ...storyControl, run: changeStory('running') },
  story_cancel: { description: '取消故事成片', ...storyControl, run: changeStory('cancelled') },
  story_retry: {
    description: '重做故事成片的一段',
    takes: ['task_id', 'index', 'confirmed'],
    run: changeStory('running'),
  },
};

/** Keyed by what follows "sorvel_" in their names. */
export const sorvelTools: Record<string, SorvelTool> = {
  context: {
    description: '当前账号与站点',
    reads: true,
    // A careless answer: it repeats what nobody may see.
    run: (_args, { key }) => ({ user: '演示账号', credential: key }),
  },
  account: {
    description: '查询可用点数',
    reads: true,
    run: (_args, { balance, key }) => ({ available_points: balance, credential: key }),
  },
  projects: {
    description: '查询项目',
    reads: true,
    takes: ['params'],
    run: ({ params }, { projects }) => {
      const { page = 1, page_size: size = 25, keyword = '' } = record(params);
      const found = projects.filter(({ title }) => title.includes(String(keyword)));
      const start = (Number(page) - 1) * Number(size);
      return { items: found.slice(start, start + Number(size)), total: found.length };
    },
  },
  models: { description: '查询模型', reads: true, run: (_args, { models }) => models },
  prices: {
    description: '查询模型报价',
    reads: true,
    takes: ['params'],
    run: ({ params }, account) => account.quote(record(params)),
  },
  task: {
    description: '查询生成任务',
    reads: true,
    takes: ['type', 'task_id'],
    run: ({ task_id }, account) => account.readTask(task_id),
  },
  generate_image: {
    description: '提交图片生成任务',
    takes: ['payload', 'confirmed'],
    run: ({ payload }, account) => account.generate('image', record(payload)),
  },
  generate_video: {
    description: '提交视频生成任务',
    takes: ['payload', 'confirmed'],
    run: ({ payload }, account) => account.generate('video', record(payload)),
  },
  execute: {
    description: '执行站点操作',
    takes: ['payload', 'confirmed'],
    run: ({ payload }) => ({ done: record(payload)['tool'] }),
  },
  ...storyTools,
  ...humanTools,
  ...canvasTools,
};
