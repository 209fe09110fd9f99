/*
 * Searches Hugging Face for models and asks for the variants of each repository found, keeping
 * those with something to download. The small helpers judge a variant's size against the memory
 * and shorten numbers for display.
 */
import {
  getHuggingFaceRepoVariants,
  type RepoVariants,
  searchHuggingFaceModels,
} from '../../agent/providers/localModels.ts';
import type { HuggingFaceModel, ModelVariant } from '../../agent/records/localModels.ts';
import { formatByteCount } from '../../../shared/byteCount.ts';

const RESULT_LIMIT = 20;
/** How much of the available memory a model may take without a warning. */
const MEMORY_SHARE = 0.85;

export interface FoundRepository extends HuggingFaceModel {
  answer: RepoVariants;
}

/** The repositories that have something to download, in the order of the search. */
export async function findRepositories(query: string): Promise<readonly FoundRepository[]> {
  // A failure of the search itself rejects the whole call.
  const found = await searchHuggingFaceModels(query, RESULT_LIMIT);
  // allSettled lets one repository fail without losing the others and keeps the answers in the
  // order of found, which the index below relies on.
  const answers = await Promise.allSettled(
    found.map(({ repoId }) => getHuggingFaceRepoVariants(repoId)),
  );
  return found.flatMap((repository, index) => {
    const answer = answers[index];
    if (answer?.status !== 'fulfilled' || answer.value.variants.length === 0) return [];
    return [{ ...repository, answer: answer.value }];
  });
}

/**
 * With no known amount of memory, given as 0, nothing counts as too large. Of 10 GB, a model may
 * take up to 8.5 GB.
 */
export function isTooLarge({ sizeBytes }: ModelVariant, availableBytes: number): boolean {
  return availableBytes > 0 && sizeBytes > MEMORY_SHARE * availableBytes;
}

/**
 * A size of 0 is treated as not known.
 */
export function formatVariantSize(bytes: number): string {
  return bytes === 0 ? 'unknown' : formatByteCount(bytes);
}

/**
 * 1,500 becomes "1.5K" and 2,000,000 becomes "2.0M"; 999 stays as it is.
 */
export function formatDownloadCount(count: number): string {
  if (count >= 1_000_000) return `${(count / 1_000_000).toFixed(1)}M`;
  return count >= 1_000 ? `${(count / 1_000).toFixed(1)}K` : String(count);
}
