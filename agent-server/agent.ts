import { homedir } from 'node:os';
import type { WebSocket } from 'ws';
import { absentFeatures } from './absentFeatures.ts';
import { configMethods } from './config/methods.ts';
import { openConfigStore } from './config/store.ts';
import { openDictation } from './dictation/methods.ts';
import { diagnosticsMethods } from './diagnostics/methods.ts';
import { appMethods } from './extensions/apps/methods.ts';
import { clearChatFolders } from './extensions/chatFolder.ts';
import { extensionMethods } from './extensions/methods.ts';
import { extensionOpener } from './extensions/openExtension.ts';
import { describeOwnTools } from './extensions/ownExtensions.ts';
import { endOrphanedGroups } from './extensions/processGroup.ts';
import { LiveVoice } from './liveVoice/liveVoice.ts';
import { DEMO_MODEL, openProviders } from './models/directory.ts';
import { localModelMethods } from './models/local/methods.ts';
import { providerMethods } from './models/methods/providerMethods.ts';
import { promptMethods } from './prompts/methods.ts';
import { recipeMethods } from './recipes/methods.ts';
import { RecipeCommands } from './recipes/recipeCommands.ts';
import { RecipeLibrary } from './recipes/recipeLibrary.ts';
import { JobRunner } from './schedules/jobRunner.ts';
import { JobStore } from './schedules/jobStore.ts';
import { scheduleMethods } from './schedules/methods.ts';
import { startScheduler } from './schedules/scheduler.ts';
import type { ClientMethodTable } from './contracts.ts';
import { serveClient } from './server/acpAgent.ts';
import { databasePath } from './sessions/database.ts';
import { Locks } from './sessions/locks.ts';
import { type Damage, openDatabase } from './sessions/openDatabase.ts';
import { sessionMethods } from './sessions/sessionMethods.ts';
import { nowInSeconds } from './sessions/messages.ts';
import { SessionStore } from './sessions/sessionStore.ts';
import { Sessions } from './sessions/sessions.ts';
import { sourceMethods } from './skills/methods.ts';
import { commandMethods } from './commands/commands.ts';

/** By now the window has opened, and its user still types the first message. */
const FIRST_LULL_MS = 1_000;

export interface Agent {
  connect(socket: WebSocket): void;
  /** Ends turns with their tools and closes the database. */
  close(): Promise<void>;
}

/** A session that only tells the user what has happened. */
function leaveNote(store: SessionStore, name: string, text: string): void {
  const { id } = store.create({
    name,
    workingDir: homedir(),
    type: 'user',
    mode: 'approve',
    provider: 'demo',
    model: DEMO_MODEL,
  });
  store.saveMessage(id, {
    id: 'msg_damaged',
    role: 'assistant',
    created: nowInSeconds(),
    parts: [{ type: 'text', text }],
    metadata: { userVisible: true, agentVisible: false },
  });
}

/** A user who misses earlier conversations finds out here what became of them. */
function tellDamage(store: SessionStore, { kept, isRepaired }: Damage): void {
  if (isRepaired) {
    const text = `会话数据库有一部分已损坏。能读取的内容都已恢复，个别消息或会话可能缺失。原来的文件保留在 ${kept}。`;
    return leaveNote(store, '会话数据库已修复', text);
  }
  const text = `原来的会话数据库已损坏，无法打开。它保留在 ${kept}，现在使用的是新的数据库。`;
  leaveNote(store, '以前的会话无法读取', text);
}

function tellFaultyConfig(store: SessionStore, kept: string): void {
  const text = `配置文件 config.yaml 有误，其中无法读取的设置已恢复为默认值。原来的文件保留在 ${kept}。`;
  leaveNote(store, '部分设置已恢复为默认值', text);
}

/** Puts the parts together over the data folder `root`. */
export async function openAgent(root: string, { maySchedule = false } = {}): Promise<Agent> {
  void endOrphanedGroups(root);
  const database = await openDatabase(databasePath(root), (opened, damage) =>
    tellDamage(new SessionStore(opened), damage),
  );
  const store = new SessionStore(database);
  const config = openConfigStore(root);
  // Where even this fails, whatever needs the configuration says why.
  const faultyConfig = await config.setAsideFaulty().catch(() => undefined);
  if (faultyConfig) tellFaultyConfig(store, faultyConfig);
  const providers = openProviders(root, config);
  const openExtension = extensionOpener(config);
  const dictation = openDictation(root, config, providers.settings);
  const locks = new Locks(database);
  const library = new RecipeLibrary(root);
  const recipeCommands = new RecipeCommands(database, library);
  const jobs = new JobStore(database, locks);
  const sessions = new Sessions({
    store,
    locks,
    config,
    providers,
    openExtension,
    recipeCommands,
  });
  const runner = new JobRunner(root, { jobs, library, recipeCommands, sessions, store });
  const scheduler = maySchedule
    ? // What went wrong stands in the session of the run.
      startScheduler(jobs, ({ id }) => void runner.run(id, { atItsTime: true }).catch(() => {}))
    : undefined;
  const followJobs = () => scheduler?.look();
  // Whatever fails here fails again in the chat, which tells of it.
  const lull = setTimeout(() => {
    void Promise.allSettled([
      describeOwnTools(config),
      library.list(),
      config.takeOverSecrets(),
      clearChatFolders(root, (id) => store.get(id) !== undefined),
    ]);
  }, FIRST_LULL_MS);
  const { settings } = providers;
  const liveVoice = new LiveVoice({ sessions, store, config, settings });
  const methods: ClientMethodTable = {
    ...sessionMethods(sessions, store),
    ...diagnosticsMethods(root, sessions, store, config),
    ...promptMethods(config),
    ...configMethods(config),
    ...extensionMethods(config, store),
    ...providerMethods(providers),
    ...localModelMethods(providers.local),
    ...appMethods,
    ...sourceMethods,
    ...commandMethods(config, store, recipeCommands),
    ...recipeMethods(library, recipeCommands, jobs, config, followJobs),
    ...scheduleMethods(jobs, runner, config, followJobs),
    ...dictation.methods,
    ...liveVoice.methods,
    ...absentFeatures,
  };
  return {
    connect: (socket) => serveClient({ sessions, store, library, runner, methods }, socket),
    async close() {
      clearTimeout(lull);
      scheduler?.stop();
      await liveVoice.close();
      await Promise.all([
        runner.close(),
        sessions.closeAll(),
        dictation.close(),
        providers.local.close(),
      ]);
      database.close();
    },
  };
}
