/*
 * Orders and filters a project's documents and words the place and citation of a search hit. The
 * functions keep no state and leave the arrays they are given unchanged.
 */
import {
  type EnterpriseDocument,
  type EnterpriseSearchHit,
  parseServiceTime,
} from '../../../../shared/enterprise.ts';

export type FileSort = 'time' | 'name';

const chinese = new Intl.Collator('zh-CN');

/**
 * A time that cannot be read becomes -Infinity, which puts the document after the dated ones.
 */
const importTime = ({ uploadedAt }: EnterpriseDocument) =>
  parseServiceTime(uploadedAt)?.getTime() ?? -Infinity;

/** Puts the newest first, and sorts equally old ones by title. */
export function sortDocuments(
  documents: readonly EnterpriseDocument[],
  sort: FileSort,
): readonly EnterpriseDocument[] {
  // Each time is worked out once, before the comparing. By name, all times are 0, so the title
  // alone decides.
  return documents
    .map((document) => ({ document, time: sort === 'time' ? importTime(document) : 0 }))
    .toSorted(
      (one, other) =>
        (one.time === other.time ? 0 : other.time - one.time) ||
        chinese.compare(one.document.title, other.document.title),
    )
    .map(({ document }) => document);
}

export function filterDocuments(
  documents: readonly EnterpriseDocument[],
  filter: string,
): readonly EnterpriseDocument[] {
  // Ignores case and outer blanks: " plan " finds the source Plan.docx and the title PLAN.
  const wanted = filter.trim().toLocaleLowerCase();
  if (!wanted) return documents;
  return documents.filter(({ title, source }) =>
    [title, source].some((text) => text.toLocaleLowerCase().includes(wanted)),
  );
}

/**
 * The empty label is dropped when the parts are joined, so no separator is left dangling.
 */
const pieceLabel = ({ position }: EnterpriseSearchHit) =>
  position === null ? '' : `片段 ${position}`;

/** Where a hit was found, without its document's title. */
export const describePlace = (hit: EnterpriseSearchHit): string =>
  [hit.source, pieceLabel(hit)].filter(Boolean).join(' · ');

/** A hit as it is quoted elsewhere. */
export const citationOf = (hit: EnterpriseSearchHit): string =>
  `来源：${[hit.title, describePlace(hit)].filter(Boolean).join(' · ')}\n${hit.text}`;
