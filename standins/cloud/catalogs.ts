/*
 * Holds the models of the service and publishes them as a plain list, a catalog, a health document
 * and a price list. modelsOf decides where the models come from, and chatModelsOf narrows that to
 * chat; the other areas build on these two. The routes take their models once, when they are made,
 * so only the time in the health document changes between requests.
 */
import { ok, type Route, type Service } from './contract.ts';

interface Model {
  id: string;
  kind: 'chat' | 'image';
  efforts: string[];
  contexts: number[];
  defaultContext: number;
  maxContext: number;
  multiplier: number;
  health?: Health;
}

/** How a model has done: the last 24 hours in requests, the last hour measured. */
interface Health {
  requests: number;
  successes: number;
  latencyMs: number;
  successRate: number;
  activeRequests: number;
}

/**
 * The defaults of a model. Spreading copies only the references, so models that keep these empty
 * lists share them; replace a list, never push to it.
 */
const plain = {
  kind: 'chat' as const,
  efforts: [],
  contexts: [],
  defaultContext: 128_000,
  maxContext: 128_000,
  multiplier: 1,
};

/**
 * The success rates are percentages written out by hand, not computed: 1,197 of 1,204 requests is
 * 99.42. Change them together with the counts.
 */
const ownModels: Model[] = [
  {
    ...plain,
    id: 'nemotron-demo',
    efforts: ['low', 'medium', 'high'],
    contexts: [32_000, 128_000],
    multiplier: 0.5,
    health: {
      requests: 1_204,
      successes: 1_197,
      latencyMs: 1_840,
      successRate: 99.42,
      activeRequests: 3,
    },
  },
  {
    ...plain,
    id: 'orvane-demo',
    multiplier: 0.5,
    health: {
      requests: 86,
      successes: 79,
      latencyMs: 2_310,
      successRate: 91.86,
      activeRequests: 0,
    },
  },
  {
    ...plain,
    id: 'orvane-demo-lite',
    efforts: ['off', 'minimal', 'low'],
    multiplier: 0.125,
    health: {
      requests: 5_310,
      successes: 5_304,
      latencyMs: 620,
      successRate: 99.89,
      activeRequests: 12,
    },
  },
  {
    ...plain,
    id: 'orvane-demo-max',
    efforts: ['low', 'medium', 'high', 'xhigh', 'max'],
    contexts: [128_000, 200_000, 400_000, 1_000_000],
    defaultContext: 200_000,
    maxContext: 1_000_000,
    multiplier: 2.5,
    health: {
      requests: 7,
      successes: 7,
      latencyMs: 6_450,
      successRate: 100,
      activeRequests: 1,
    },
  },
  { ...plain, id: 'demo-image', kind: 'image', defaultContext: 0, maxContext: 0 },
];

/** Each preset lists the models from the best one on. */
const routingOrders = {
  quick: ['orvane-demo-lite', 'nemotron-demo', 'orvane-demo', 'orvane-demo-max'],
  balanced: ['nemotron-demo', 'orvane-demo', 'orvane-demo-lite'],
  intensive: ['orvane-demo-max', 'nemotron-demo'],
};

/** The models of this service: those of the upstream where one is set, else the demonstration's. */
export function modelsOf({ upstream, extraModels }: Service): Model[] {
  // An upstream replaces the demonstration's models and the extra ones altogether. Models known
  // only by id get the plain defaults: chat, multiplier 1, no efforts or contexts to choose and no
  // health.
  if (!upstream) return [...ownModels, ...extraModels.map((id) => ({ ...plain, id }))];
  return Object.keys(upstream.models).map((id) => ({ ...plain, id }));
}

export const chatModelsOf = (service: Service): Model[] =>
  modelsOf(service).filter(({ kind }) => kind === 'chat');

function healthDocument(models: readonly Model[], seconds: number) {
  // A model without health still appears under models with 0 requests, but not in the metrics or
  // the routing orders.
  const measured = models.flatMap(({ id, health }) => (health ? [{ id, ...health }] : []));
  // Keeps the order of the preset and drops what was not measured. With an upstream no model has
  // health, so all three orders come out empty.
  const known = (order: string[]) => order.filter((id) => measured.some((one) => one.id === id));
  return {
    window_hours: 24,
    generated_at: seconds,
    models: Object.fromEntries(
      models.map(({ id, health }) => {
        const { requests = 0, successes = 0 } = health ?? {};
        return [id, { requests, successes }];
      }),
    ),
    routing: {
      orders: {
        quick: known(routingOrders.quick),
        balanced: known(routingOrders.balanced),
        intensive: known(routingOrders.intensive),
      },
      metrics: Object.fromEntries(
        measured.map(({ id, latencyMs, successRate }) => [id, { latencyMs, successRate }]),
      ),
      measuredAt: seconds,
    },
  };
}

export function catalogRoutes(service: Service): Route[] {
  const models = modelsOf(service);
  const chatModels = chatModelsOf(service);

  return [
    {
      method: 'GET',
      path: /^\/v1\/models$/,
      credential: 'key',
      // This list and the catalog below include the image model; health and prices cover chat
      // models only.
      answer: () => ({ json: { data: models.map(({ id }) => ({ id })) } }),
    },
    {
      method: 'GET',
      path: /^\/orvane\/models\/catalog\.json$/,
      credential: 'none',
      answer: () => ({
        json: { version: 1, models: models.map(({ id, kind }) => ({ id, kind })) },
      }),
    },
    {
      method: 'GET',
      path: /^\/orvane\/models\/health\.json$/,
      credential: 'none',
      answer: () => ({ json: healthDocument(chatModels, Math.floor(service.now() / 1_000)) }),
    },
    {
      method: 'GET',
      path: /^\/api\/pricing$/,
      credential: 'none',
      // The multiplier goes out under two names with the same value, 0.125 twice for
      // orvane-demo-lite.
      answer: () =>
        ok(
          chatModels.map(({ id, multiplier }) => ({
            model_name: id,
            orvane_multiplier: multiplier,
            model_ratio: multiplier,
            model_price: 0,
            billing_mode: 'ratio',
            quota_type: 0,
          })),
        ),
    },
  ];
}
