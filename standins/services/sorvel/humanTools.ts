/** Portraits that speak, made on GPUs that are paid by the hour. */
import { type Fields, Refusal, type SorvelAccount } from './account.ts';
import type { SorvelTool } from './tools.ts';

const workflows = {
  avatar: [
    {
      id: 41,
      name: '口播 · 标准',
      description: '正面半身，口型稳定',
      parameter_schema: { input_modes: ['portrait_voice_script', 'portrait_audio'] },
    },
    {
      id: 42,
      name: '口播 · 演唱',
      description: '只接受成品音频',
      parameter_schema: { input_modes: ['portrait_audio'] },
    },
  ],
  motion_transfer: [{ id: 51, name: '舞蹈迁移', description: '单人全身' }],
};

const wanted = [
  'engine',
  'idempotency_key',
  'drive_mode',
  'script_text',
  'driving_audio_url',
  'reference_audio_url',
  'voice_profile_id',
  'avatar_profile_id',
  'portrait_url',
  'driving_video_url',
  'workflow_config_id',
];
const consent = ['confirmed', 'consent_confirmed'];
const gpu = ['workflow_config_id', 'gpu_sku_id', 'confirmed_hourly_price', 'auto_shutdown_seconds'];

/** The price that the user has seen must still be the one that is asked. */
function openSession(args: Fields, account: SorvelAccount): Fields {
  const { gpu_sku_id = null, confirmed_hourly_price, workflow_config_id } = args;
  const offer = account.gpus.find((one) => one.gpu_sku_id === gpu_sku_id);
  if (offer?.price_points_per_hour !== confirmed_hourly_price) {
    throw new Refusal(409, '显卡价格已变化');
  }
  const session = {
    id: `gpu-${account.submissions.length}`,
    status: 'starting',
    workflow_config_id,
    gpu_sku_id,
    price_points_per_hour: confirmed_hourly_price,
  };
  account.gpuSession = session;
  return session;
}

export const humanTools: Record<string, SorvelTool> = {
  human_workflows: {
    description: '查询数字人工作流',
    reads: true,
    takes: ['tool_type'],
    run: ({ tool_type }) =>
      tool_type === 'motion_transfer' ? workflows.motion_transfer : workflows.avatar,
  },
  human_estimate: {
    description: '估算数字人任务',
    reads: true,
    takes: [...wanted, 'parameters'],
    run: ({ engine }) =>
      engine === 'motion_transfer'
        ? { estimated_points: 30, estimated_gpu_seconds: 0 }
        : { estimated_points: 0, estimated_gpu_seconds: 600 },
  },
  human_catalog: {
    description: '查询显卡库存与价格',
    reads: true,
    run: (_args, { gpus }) => ({
      items: [41, 42].flatMap((workflow_config_id) =>
        gpus.map((offer) => ({ workflow_config_id, ...offer })),
      ),
    }),
  },
  human_current: {
    description: '查询当前显卡会话',
    reads: true,
    takes: ['workflow_config_id', 'gpu_sku_id'],
    run: ({ workflow_config_id, gpu_sku_id }, { gpuSession: session }) => {
      const isAsked =
        session?.['workflow_config_id'] === workflow_config_id &&
        (gpu_sku_id === undefined || session?.['gpu_sku_id'] === gpu_sku_id);
      return isAsked ? session : null;
    },
  },
  human_start: {
    description: '为数字人任务启动显卡',
    takes: [...gpu, 'engine', 'confirmed'],
    run: openSession,
  },
  human_run: {
    description: '启动显卡，生成数字人视频后关机',
    takes: [...new Set([...wanted, ...gpu, ...consent])],
    run: (args, account) => {
      const { id } = openSession(args, account);
      return { job_id: `human-${account.submissions.length}`, compute_session_id: id };
    },
  },
  human_submit: {
    description: '在已有显卡上生成数字人视频，或迁移动作',
    takes: [...wanted, 'compute_session_id', ...consent],
    run: (_args, { submissions }) => ({ job_id: `human-${submissions.length}` }),
  },
};
