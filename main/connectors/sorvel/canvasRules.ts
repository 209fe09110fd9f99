/*
 * Keeps digests of previewed canvas operations and of held locks, so that a later patch or release
 * can be checked against what was noted before. A patch passes only if its project, operation id,
 * base hash and operations all match one preview.
 */
import { isObject, type JsonObject } from '../../../shared/jsonObject.ts';
import { sorvelDigest } from './digest.ts';

const MOST_PREVIEWS = 128;

const lockOf = ({ project_id: project, session_id: session }: JsonObject) =>
  sorvelDigest([project, session]);

/** A canvas changes only as previewed, and only locks taken over this connection are let go. */
export class CanvasRules {
  /** What was previewed, by project and version. */
  readonly #previews = new Map<string, string>();
  readonly #locks = new Set<string>();

  notePreview({ project_id: project, operations }: JsonObject, data: unknown): void {
    if (!isObject(data) || !data['operationId'] || !data['baseMetadataHash']) return;
    const key = sorvelDigest([project, data['operationId'], data['baseMetadataHash']]);
    // The 129th distinct preview empties the map first, so patches previewed earlier must be
    // previewed again. Noting a known key only replaces its digest.
    if (this.#previews.size >= MOST_PREVIEWS && !this.#previews.has(key)) this.#previews.clear();
    this.#previews.set(key, sorvelDigest([operations]));
  }

  isPreviewed(patch: JsonObject): boolean {
    const { project_id: project, operation_id: id, base_metadata_hash: base, operations } = patch;
    const key = sorvelDigest([project, id, base]);
    return this.#previews.get(key) === sorvelDigest([operations]);
  }

  holdsLock = (args: JsonObject): boolean => this.#locks.has(lockOf(args));
  takeLock = (args: JsonObject): void => void this.#locks.add(lockOf(args));
  releaseLock = (args: JsonObject): void => void this.#locks.delete(lockOf(args));
}
