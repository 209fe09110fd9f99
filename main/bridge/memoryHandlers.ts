/*
 * Lists, saves and deletes memory categories for a window, and has a model extract new ones from a
 * talk. The editing calls first turn scope and project into a folder, and changes then run through
 * `changeMemories`. Extraction is only prepared here: `autoExtractMemory` gets the folders, the
 * progress file, a way to ask the model and a check that the account is still the same.
 */
import { stat } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { app } from 'electron';
import {
  changeMemories,
  deleteCategory,
  listMemories,
  personalMemoryFolder,
  projectMemoryFolder,
  saveCategory,
} from '../../agent-server/extensions/memory/memoryFiles.ts';
import { autoExtractMemory } from '../agent-host/memory/autoExtraction.ts';
import { LONGEST_ENTRY, MOST_ENTRIES } from '../agent-host/memory/candidates.ts';
import { type Extraction, extractMemoryCandidates } from '../agent-host/memory/extractionModel.ts';
import { withAccountSession } from '../cloud/accountSession.ts';
import { accountRevision, assertAccountRevision } from '../cloud/accountSwitch.ts';
import type { SomeOperations } from './serve.ts';

async function folderOfProject(project: unknown): Promise<string> {
  if (typeof project !== 'string' || !isAbsolute(project) || project.length > 1_000) {
    throw new Error('项目目录无效');
  }
  // A path that cannot be looked up is treated like one that is no directory.
  const found = await stat(project).catch(() => undefined);
  if (!found?.isDirectory()) throw new Error('请先选择具体项目目录');
  return projectMemoryFolder(project);
}

async function memoryDirectoryFor(scope: unknown, project: unknown): Promise<string> {
  // A missing scope means personal; a project scope without a project falls through to the request
  // to choose one.
  if (scope === 'personal' || scope === undefined) return personalMemoryFolder();
  if (scope === 'project' && project) return folderOfProject(project);
  throw new Error('请选择具体项目目录');
}

async function askModel(extraction: Extraction) {
  const found = await withAccountSession((token) => extractMemoryCandidates(token, extraction));
  // Without a session there is no result, which is reported as an error and not as an extraction
  // that found nothing.
  if (!found) throw new Error('请先登录 Orvane');
  return found;
}

export const memoryHandlers = {
  orvaneListMemories: async (_caller, scope, project?) =>
    listMemories(await memoryDirectoryFor(scope, project)),
  orvaneSaveMemory: async (_caller, category, content, scope, project?) => {
    if (typeof category !== 'string' || typeof content !== 'string') {
      throw new Error('记忆分类或内容无效');
    }
    // Settled before the change begins, so a wrong scope or project fails without touching a
    // memory.
    const folder = await memoryDirectoryFor(scope, project);
    await changeMemories(() => saveCategory(folder, category, content));
  },
  orvaneDeleteMemory: async (_caller, category, scope, project?) => {
    if (typeof category !== 'string') throw new Error('记忆分类无效');
    const folder = await memoryDirectoryFor(scope, project);
    await changeMemories(() => deleteCategory(folder, category));
  },
  orvaneAutoExtractMemory: async (_caller, sessionId, entries, model, count, last, project) => {
    // Takes 1 to 120 letters, digits, underscores or hyphens.
    const isSession = typeof sessionId === 'string' && /^[\w-]{1,120}$/.test(sessionId);
    const isTalk = Array.isArray(entries) && entries.length <= MOST_ENTRIES;
    const isLast = typeof last === 'string' && last.length <= LONGEST_ENTRY;
    if (!isSession || !isTalk || !isLast || !Number.isInteger(count) || count < 0) {
      throw new Error('无效的记忆提炼会话');
    }
    // Taken before the folder is looked up, so that a switch during that wait also ends the
    // extraction.
    const revision = accountRevision();
    const assertActive = () => assertAccountRevision(revision);
    // A missing or unsuitable project is no error here, unlike in the editor: the extraction goes
    // on with personal memories alone.
    const projectFolder = await folderOfProject(project).catch(() => undefined);
    const hasProject = projectFolder !== undefined;
    return autoExtractMemory({
      sessionId,
      userMessageCount: count,
      lastUserMessage: last,
      progressFile: join(app.getPath('userData'), 'orvane-memory-progress.json'),
      folders: { personal: personalMemoryFolder(), project: projectFolder },
      // Passed as a function because a session that is not due must not cost a request to the
      // model.
      extract: () => askModel({ entries, model, hasProject, assertActive }),
      assertActive,
    });
  },
} satisfies SomeOperations;
