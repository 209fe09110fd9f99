export interface MediaModel {
  kind: 'image' | 'video';
  id: string;
  label: string;
}

export interface GeneratedMedia {
  status: 'done' | 'pending' | 'failed';
  /** A PNG as data URL, or an https link. */
  url?: string;
  taskId?: string;
  message?: string;
}

export type MediaGenerationResult = { models: MediaModel[] } | GeneratedMedia;

export const LONGEST_PROMPT = 4_000;
