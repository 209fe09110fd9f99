/** A chat with a project folder and a scripted model, for the journeys through the workspace. */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, type Page } from '@playwright/test';
import { AgentWindow } from '../agentWindow.ts';
import { choosePath, send, signIn, startApplication } from './application.ts';
import { startModelServer } from './modelServer.ts';

/**
 * Matches by the `hidden` attribute, so a chat that is still in the page but out of sight is
 * passed over. A locator looks anew at each use, so this one follows whichever chat is on show.
 */
export const shownChat = (page: Page) => page.locator('[data-session-id]:not([hidden])');
export const sidePanel = (page: Page) =>
  shownChat(page).getByRole('complementary', { name: '交付文件与浏览器' });

export type WorkspaceChat = Awaited<ReturnType<typeof startWorkspaceChat>>;

/**
 * The model server comes up first because the provider is registered with its URL, and `openChat`
 * in turn needs the id of that provider.
 */
export async function startWorkspaceChat(env: NodeJS.ProcessEnv = {}) {
  // The temporary folder can lie behind a symbolic link on some systems. Resolving it here keeps
  // `project` equal to the path that a program sees once it has followed the links.
  const project = realpathSync(mkdtempSync(join(tmpdir(), 'orvane-project-')));
  const model = await startModelServer();
  const application = await startApplication({ args: ['--dir', project], env });
  await signIn(application, application.page);
  const agent = await AgentWindow.openBeside(application.page);
  const providerId = await agent.addProvider('Scripted', model.url, 'first-model');

  async function showChat(sessionId: string): Promise<void> {
    const { page } = application;
    // A new hash changes the route without loading the page again. The wait below looks inside the
    // chat with this id, since other chats may be in the page too.
    await page.evaluate((id) => (location.hash = `#/pair?resumeSessionId=${id}`), sessionId);
    const chat = page.locator(`[data-session-id="${sessionId}"]`);
    await expect(chat.getByRole('textbox', { name: '消息', exact: true })).toBeVisible();
  }

  async function openChat(name: string, folder = project, model_name = 'first-model') {
    const input = JSON.stringify({
      name,
      working_dir: folder,
      provider_name: providerId,
      model_config: { model_name },
      conversation: [],
    });
    const { sessionId } = await agent.nimbrel.sessionImport_unstable({ input });
    await showChat(sessionId);
    await expect(shownChat(application.page).getByText(name)).toBeVisible();
    return sessionId;
  }

  return {
    application,
    agent,
    model,
    project,
    providerId,
    sessionId: await openChat('周报'),
    openChat,
    showChat,
    /** Puts a file into the project, and answers its path. */
    write(name: string, content: string | Uint8Array): string {
      // The name may contain folders, such as `a/b.txt`; missing ones are made, and existing ones
      // do no harm.
      const path = join(project, name);
      mkdirSync(dirname(path), { recursive: true });
      writeFileSync(path, content);
      return path;
    },
    /** Has the model link to a file, and presses the link. */
    async openFile(name: string): Promise<void> {
      // The label carries the number of questions so far, to find this turn again among earlier
      // ones. The reply has to be queued before the message goes out.
      const label = `链接 ${model.questions.length}`;
      model.replies.push({ text: `见 [${label}](${name})。` });
      await send(application.page, '文件在哪里？');
      const turn = shownChat(application.page).getByRole('article').filter({ hasText: label });
      await expect(turn.getByText(/^已处理/)).toBeVisible();
      await turn.getByRole('button', { name: label }).click();
    },
    choosePath: (open: () => Promise<unknown>, path: string) => choosePath(application, open, path),
    async stop(): Promise<void> {
      // The programs that use the model server and the folder end before these do.
      agent.close();
      await application.stop();
      await model.stop();
      rmSync(project, { recursive: true, force: true });
    },
  };
}
