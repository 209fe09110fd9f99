import type { ModelPart } from '../contracts.ts';

export const SUMMARY_START = 'Summary of the conversation up to here:\n\n';

export const isSummary = (part: ModelPart): boolean =>
  part.type === 'text' && part.text.startsWith(SUMMARY_START);
