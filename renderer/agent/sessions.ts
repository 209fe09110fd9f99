/*
 * Declares the shapes in which session data is passed around, without any code that runs. An open
 * session has snake_case fields and can carry its recipe with the values given for it; a list
 * entry has camelCase fields and only a flag for a recipe. The two are not interchangeable, so a
 * value has to be converted field by field.
 */
import type { Recipe } from './records/recipes.ts';

export type SessionMode = 'auto' | 'approve' | 'smart_approve';

export interface ModelConfig {
  model_name: string;
  toolshim: boolean;
}

/** An open session as the screens know it. */
export interface Session {
  id: string;
  name: string;
  working_dir: string;
  created_at: string;
  updated_at: string;
  last_message_at?: string | undefined;
  message_count: number;
  extension_data: Record<string, unknown>;
  /** How the session asks before it runs tools. */
  nimbrel_mode?: SessionMode;
  archived_at?: string | undefined;
  project_id?: string | undefined;
  provider_name?: string | undefined;
  /**
   * Must be present even without a model: it is then null, not left out.
   */
  model_config: ModelConfig | null;
  session_type?: string | undefined;
  recipe?: Recipe | undefined;
  user_recipe_values?: Record<string, string> | undefined;
  user_set_name?: boolean | undefined;
  last_message_snippet?: string | undefined;
}

/** One entry of a session list. */
export interface SessionListItem {
  id: string;
  name: string;
  workingDir: string;
  updatedAt: string;
  messageCount: number;
  lastMessageAt?: string | undefined;
  createdAt: string;
  archivedAt?: string | undefined;
  projectId?: string | undefined;
  providerId?: string | undefined;
  modelId?: string | undefined;
  userSetName?: boolean | undefined;
  hasRecipe?: boolean | undefined;
  sessionType?: string | undefined;
}
