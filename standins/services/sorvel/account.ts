/** What the service knows: one account, whichever way it is asked. */

export type Fields = Record<string, unknown>;

/** Told within the answer; the request itself counts as served. */
export class Refusal extends Error {
  readonly code: number;
  constructor(code: number, message: string) {
    super(message);
    this.code = code;
  }
}

interface Model {
  id: number;
  name: string;
  description: string;
  /** Counted in points. */
  price: number;
  [more: string]: unknown;
}

export interface Submission {
  tool: string;
  args: Fields;
}

const texts = { supportsTextInput: true, aspectRatios: ['16:9', '9:16', '1:1'] };

export class SorvelAccount {
  readonly key: string;
  balance = 500;
  /** Everything that was ordered or changed, oldest first. */
  readonly submissions: Submission[] = [];
  readonly tasks = new Map<string, Fields>();
  readonly projects = Array.from({ length: 28 }, (_, at) => ({
    drama_id: 301 + at,
    title: at === 0 ? '夏日新品短片' : at === 27 ? '' : `短剧《回声》第 ${at} 集`,
    project_type: at % 2 ? 'drama' : 'canvas',
    updated_at: '2026-05-01T08:00:00Z',
  }));
  readonly models: { image: Model[]; video: Model[] } = {
    image: [{ id: 11, name: '清绘 2', description: '海报和产品图', price: 4, settings: texts }],
    video: [
      { id: 21, name: '远景 Pro', description: '复杂运镜', price: 60, settings: texts },
      { id: 22, name: '速写', description: '出片快，适合分镜预览', price: 12, settings: texts },
      { id: 23, name: '<b>院线</b> & 4K', description: '长镜头', price: 900, settings: texts },
      { id: 24, name: '竖屏专用', description: '', price: 5, settings: { aspectRatios: ['9:16'] } },
    ],
  };

  /** What an hour costs on each. */
  readonly gpus: Fields[] = [
    { gpu_sku_id: null, price_points_per_hour: 10 },
    {
      gpu_sku_id: 7,
      gpu_model: 'L40S',
      memory: '48 GB',
      region: '华东',
      price_points_per_hour: 36,
      inventory_available: 3,
    },
    { gpu_sku_id: 8, gpu_model: 'H100', price_points_per_hour: 90, availability: 'sold_out' },
  ];
  gpuSession: Fields | null = null;

  constructor(key: string) {
    this.key = key;
  }

  findModel(id: unknown): Model {
    const all = [...this.models.image, ...this.models.video];
    const model = all.find((candidate) => candidate.id === Number(id));
    if (!model) throw new Refusal(404, '模型不存在');
    return model;
  }

  quote(params: Fields): Fields {
    const { id, name, price } = this.findModel(params['config_id']);
    return {
      config_id: id,
      model: name,
      price_known: true,
      pricing_status: 'ok',
      estimated_cost: price,
      unit: 'points',
      missing_params: [],
    };
  }

  addProject({ title, project_type }: Fields): Fields {
    const project = {
      drama_id: 301 + this.projects.length,
      title: String(title),
      project_type: String(project_type),
      updated_at: '2026-05-02T08:00:00Z',
    };
    this.projects.push(project);
    return project;
  }

  generate(kind: 'image' | 'video', payload: Fields): Fields {
    const { price } = this.findModel(payload['config_id']);
    if (String(payload['prompt']).includes('违规')) throw new Refusal(422, '描述未通过审核');
    if (price > this.balance) throw new Refusal(402, '点数不足');
    this.balance -= price;
    if (String(payload['prompt']).includes('超时')) throw new Refusal(504, '等待生成服务超时');
    const task_id = `${kind}-${this.tasks.size + 1}`;
    const task = { task_id, status: 'pending', drama_id: payload['drama_id'], kind };
    this.tasks.set(task_id, task);
    return { ...task };
  }

  /** An order is done when somebody looks for it. */
  readTask(id: unknown): Fields {
    const task = this.tasks.get(String(id));
    if (!task) throw new Refusal(404, '任务不存在');
    const link = `https://files.sorvel.example/${String(id)}`;
    return { ...task, status: 'completed', [`${String(task['kind'])}_url`]: link };
  }
}
