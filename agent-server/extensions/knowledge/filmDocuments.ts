import { readFile } from 'node:fs/promises';
import { filmSources } from '../../../shared/filmLibrary.ts';

const folderOfAll = new URL('../../../renderer/film/documents/', import.meta.url);

/**
 * The documents of the film library, from the files that the window shows. A build runs this module
 * and puts only what it exports in its place.
 */
const documents = await Promise.all(
  filmSources.flatMap(({ folder, repo, documents }) =>
    documents.map(async ([path, title, ...roles]) => {
      const text = await readFile(new URL(`${folder}/${path}`, folderOfAll), 'utf8');
      return { title, source: repo, roles, text };
    }),
  ),
);

export default documents;
