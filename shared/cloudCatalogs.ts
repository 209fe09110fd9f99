export interface ModelPrice {
  modelName: string;
  pricing?: { tiers: unknown[]; [field: string]: unknown };
  orvaneMultiplier?: number;
  modelRatio: number | null;
  modelPrice: number | null;
  billingMode: string;
  quotaType: number;
}

export interface ModelHealth {
  requests: number;
  successes: number;
  /** Place in the routing orders quick, balanced and intensive; -1 where the model is absent. */
  ranks?: [quick: number, balanced: number, intensive: number] | undefined;
  latencyMs?: number | undefined;
  successRate?: number | undefined;
  measuredAt?: number | undefined;
}

export interface CloudNotice {
  id: string;
  title: string;
  body: string;
  action: 'none' | 'rewards' | 'welcome';
  auto: boolean;
}

export interface AppCatalogEntry {
  id: string;
  icon: string;
  revision: number;
  title: string;
  description: string;
  headline: string;
  placeholder: string;
  /** Empty while only `instructionSize` is known; ask for the app by its id to get the text. */
  instructions: string;
  instructionSize?: number;
  skills: string[];
  categories: { title: string; tasks: { title: string; prompt: string }[] }[];
}

interface SkillCatalogCommon {
  id: string;
  title: string;
  description: string;
  category: string;
  icon?: string;
  revision?: number;
}

export type SkillCatalogEntry = SkillCatalogCommon &
  (
    | { kind: 'prompt'; instructions: string; instructionSize?: number; launch?: unknown }
    | { kind: 'remote'; extension: string; endpoint: string }
    | { kind: 'bundled'; extension: string }
  );
