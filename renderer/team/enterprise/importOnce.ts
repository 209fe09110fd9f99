import { readEnterpriseDocumentText, readEnterpriseListing } from '../../../shared/enterprise.ts';

interface ImportedDocument {
  readonly projectId: string;
  readonly title: string;
  readonly source: string;
  readonly text: string;
}

type Ask = (operation: string, parameters?: object) => Promise<unknown>;

/** Imports that failed: the service may have taken them all the same, even a little later. */
const unsure = new Set<string>();

async function findImported(
  ask: Ask,
  { projectId, title, source, text }: ImportedDocument,
): Promise<string | undefined> {
  const { teams } = readEnterpriseListing(await ask('list'));
  const project = teams.flatMap(({ projects }) => projects).find(({ id }) => id === projectId);
  const namesakes = project?.documents.filter(
    (document) => document.title === title && document.source === source,
  );
  for (const { id } of namesakes ?? []) {
    // oxlint-disable-next-line no-await-in-loop -- hardly ever more than one
    const answer = await ask('document', { projectId, documentId: id });
    if (readEnterpriseDocumentText(answer).text.trim() === text.trim()) return id;
  }
  return undefined;
}

/**
 * Saves a document to a project and answers its id. After a failure the service is asked whether it
 * has the document, now and before another try: a lost answer must not put it there twice.
 */
export async function importOnce(ask: Ask, document: ImportedDocument): Promise<string> {
  const key = JSON.stringify(document);
  let id = unsure.has(key) ? await findImported(ask, document) : undefined;
  if (id === undefined) {
    try {
      id = ((await ask('import', document)) as { id: string }).id;
    } catch (error) {
      unsure.add(key);
      id = await findImported(ask, document).catch(() => undefined);
      if (id === undefined) throw error;
    }
  }
  unsure.delete(key);
  return id;
}
