import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { filmSources } from '../../../shared/filmLibrary.ts';

const folderOfAll = new URL('../../../renderer/film/documents/', import.meta.url);

/**
 * The documents of the film library, from the files that the window shows. A build runs this module
 * and puts only what it exports in its place.
 */
const documents = await Promise.all(
  filmSources.flatMap(({ folder, repo, documents }) =>
    documents.flatMap(([path, title, ...roles]) => {
      const file = new URL(`${folder}/${path}`, folderOfAll);
      if (!existsSync(file)) return [];
      return [readFile(file, 'utf8').then((text) => ({ title, source: repo, roles, text }))];
    }),
  ),
);

export default documents;
