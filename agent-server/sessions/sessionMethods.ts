/*
 * Builds the table of client methods that act on stored sessions, their tools and their
 * extensions. Each handler that takes input parses the untyped `params` with a zod schema first,
 * so a malformed request throws before anything is changed. After that it goes through `sessions`
 * where a run, a connected extension or a setting matters, and writes plain fields straight to
 * `store`. Failures leave a handler as thrown errors, and several handlers that only change
 * something answer nothing.
 */
import { z } from 'zod';
import { isExtensionRecord } from '../config/records.ts';
import type { ClientMethodTable, ExtensionRecord } from '../contracts.ts';
import { isRecipeTool } from '../recipes/recipeExtension.ts';
import type { ToolLevel } from '../turn/permissions.ts';
import { userMessage } from '../turn/turn.ts';
import { exportJson, exportMarkdown, readImport } from './exchange.ts';
import { contentsOf } from './messages.ts';
import { promptParts } from './prompt.ts';
import { isoTime, toSessionInfo } from './sessionInfo.ts';
import { SessionGoneError, type SessionStore } from './sessionStore.ts';
import { type Sessions, keyed, requireFolder } from './sessions.ts';

const sessionId = z.string().min(1);
const ofSession = z.object({ sessionId });
/**
 * The predicate only judges the record: it goes on just as the client sent it, and no unknown
 * field is stripped as `z.object` would do.
 */
const extensionRecord = z.custom<ExtensionRecord>(
  isExtensionRecord,
  'This is not an extension record.',
);
/**
 * The type refuses a misspelt level, but not a missing one: a level added to `ToolLevel` must be
 * added here too before a client can set it.
 */
const toolLevels: [ToolLevel, ...ToolLevel[]] = ['always_allow', 'ask_before', 'never_allow'];

/** The methods about sessions and their tools that go beyond the protocol. */
export function sessionMethods(sessions: Sessions, store: SessionStore): ClientMethodTable {
  return {
    async 'session/info'(params) {
      const summary = store.summary(ofSession.parse(params).sessionId);
      if (!summary) throw new SessionGoneError();
      return { session: toSessionInfo(summary) };
    },

    async 'session/rename'(params) {
      const { sessionId: id, title } = ofSession.extend({ title: z.string() }).parse(params);
      // Trimming comes before the check, so a title of blanks is refused and ' Trip ' is stored as
      // 'Trip'.
      const name = title.trim();
      if (!name) throw new Error('名称不能为空。');
      sessions.rename(id, name);
    },

    async 'session/archive'(params) {
      // The id goes through `stored` before the write, so an id that it refuses changes nothing.
      const { id } = sessions.stored(ofSession.parse(params).sessionId);
      store.update(id, { archivedAt: Date.now() });
    },

    async 'session/unarchive'(params) {
      const { id } = sessions.stored(ofSession.parse(params).sessionId);
      store.update(id, { archivedAt: undefined });
    },

    async 'session/working-dir/update'(params) {
      const record = ofSession.extend({ workingDir: z.string() });
      const { sessionId: id, workingDir } = record.parse(params);
      // The folder is checked first because this is the step that waits. Between the lookup and
      // the write below there is no `await`, so nothing else in this process can run between them.
      await requireFolder(workingDir);
      sessions.stored(id);
      store.update(id, { workingDir });
    },

    async 'session/project/update'(params) {
      const record = ofSession.extend({ projectId: z.string().nullish() });
      const { sessionId: id, projectId } = record.parse(params);
      sessions.stored(id);
      // Null and a missing `projectId` both become undefined here, so a request without the field
      // does the same as one with null.
      store.update(id, { projectId: projectId ?? undefined });
    },

    /** Null brings the general prompt back. */
    async 'session/system-prompt/set'(params) {
      const record = ofSession.extend({ systemPrompt: z.string().trim().nullable() });
      const { sessionId: id, systemPrompt } = record.parse(params);
      sessions.stored(id);
      // The schema has already trimmed the text, so '  ' arrives as '' and `||` turns it into
      // undefined, just like null.
      store.update(id, { systemPrompt: systemPrompt || undefined });
    },

    async 'session/conversation/truncate'(params) {
      // `truncateFrom` is required even when a `messageId` comes along and takes its place. It is
      // compared with the `created` of messages, which counts whole seconds, not milliseconds.
      const record = ofSession.extend({
        truncateFrom: z.number().int(),
        _meta: z.object({ messageId: z.string().optional() }).nullish(),
      });
      const { sessionId: id, truncateFrom, _meta } = record.parse(params);
      sessions.stored(id);
      // This has to stand before the cut, which would otherwise take messages away from under a
      // turn that is still at work.
      sessions.requireIdle(id);
      // The time alone cannot tell the messages of one second apart.
      store.truncate(id, _meta?.messageId ?? truncateFrom);
    },

    async 'session/export'(params) {
      const record = ofSession.extend({ format: z.enum(['json', 'markdown']).default('json') });
      const { sessionId: id, format } = record.parse(params);
      const session = sessions.stored(id);
      // This must run before `store.messages` reads below, or the export would lack what it saves.
      sessions.saveAnswer(id);
      const write = format === 'json' ? exportJson : exportMarkdown;
      return { data: write(session, store.messages(id)) };
    },

    async 'session/import'(params) {
      const { input } = z.object({ input: z.string() }).parse(params);
      const { values, provider, model, messages } = readImport(input);
      const mode = await sessions.startingMode();
      const extensions = keyed(await sessions.enabledExtensions());
      // Provider and model from the imported text are only a wish: what `usableModel` answers is
      // what gets stored.
      const wanted = { nimbrel_provider: provider, nimbrel_model: model };
      const chosen = await sessions.usableModel(wanted);
      // Later entries win, so mode and extensions come from the settings here, whatever the
      // imported text holds. All waiting is done by now, so a failure in an earlier step leaves no
      // session behind.
      const session = store.import({ ...values, ...chosen, mode, extensions }, messages);
      return {
        sessionId: session.id,
        title: session.name,
        updatedAt: isoTime(session.updatedAt),
        messageCount: messages.length,
      };
    },

    async 'session/steer'(params) {
      // A missing prompt becomes an empty list and ends in the error about an empty message below.
      // `foreign` may be true or absent; false is refused.
      const record = ofSession.extend({
        prompt: z.array(z.unknown()).default([]),
        expectedRunId: z.string(),
        _meta: z.object({ foreign: z.literal(true).optional() }).nullish(),
      });
      const { sessionId: id, prompt, expectedRunId, _meta } = record.parse(params);
      const run = sessions.run(id, expectedRunId);
      const parts = promptParts(prompt);
      if (parts.length === 0) throw new Error('消息是空的。');
      const message = userMessage(parts, _meta ?? {});
      // The mark is set before the run gets the message, so the run never sees it without.
      message.metadata.steer = true;
      // When the run does not take the message the client gets an error, not the id of a message
      // that nobody will read.
      if (!run.steer(message)) throw new Error('这个任务已经结束。');
      return { runId: expectedRunId, messageId: message.id };
    },

    async 'context/report'(params) {
      return sessions.contextReport(ofSession.parse(params).sessionId);
    },

    /** Without `paused` it only tells the state. */
    async 'session/pause'(params) {
      const record = ofSession.extend({
        expectedRunId: z.string(),
        paused: z.boolean().optional(),
      });
      const { sessionId: id, expectedRunId, paused } = record.parse(params);
      const run = sessions.run(id, expectedRunId);
      // Compared with undefined and not tested for truth, since `false` is the order to go on.
      if (paused !== undefined) run.paused = paused;
      return { paused: run.paused };
    },

    async 'session/extensions/list'(params) {
      const { extensions } = sessions.stored(ofSession.parse(params).sessionId);
      // The `extensionKey` given out here is what `session/extensions/remove` expects back.
      return {
        extensions: extensions.map(({ key, record }) => ({ extension: record, extensionKey: key })),
      };
    },

    async 'session/extensions/add'(params) {
      const { sessionId: id, extension } = ofSession
        .extend({ extension: extensionRecord })
        .parse(params);
      await sessions.addExtension(id, extension);
    },

    async 'session/extensions/remove'(params) {
      const { sessionId: id, extensionKey } = ofSession
        .extend({ extensionKey: z.string() })
        .parse(params);
      await sessions.removeExtension(id, extensionKey);
    },

    async 'tools/list'(params) {
      const { sessionId: id, extensionName } = ofSession
        .extend({ extensionName: z.string().nullish() })
        .parse(params);
      // Whoever asks for all of them may be about to send a message.
      const { extensions } = await sessions.ready(id, { briefly: !extensionName });
      const levels = store.toolPermissions();
      const tools = extensions.tools().filter(({ name }) => {
        // Recipe tools stay hidden even when their extension is asked for by name.
        if (isRecipeTool(name)) return false;
        // The two underscores belong to the comparison: `dev` finds `dev__ls` but not
        // `developer__ls`. An empty name counts as none and lists all.
        return !extensionName || name.startsWith(`${extensionName}__`);
      });
      return {
        // Without a level of its own a tool has no `permission`: full access depends on it.
        tools: tools.map(({ name, description, inputSchema, onlySpeaks }) => {
          // A stored level wins over what the tool says of itself: one with `onlySpeaks` that was
          // set to `ask_before` is listed as such, and only without a stored level as
          // `always_allow`.
          const permission = levels.get(name) ?? (onlySpeaks && 'always_allow');
          return { name, description, inputSchema, ...(permission && { permission }) };
        }),
      };
    },

    async 'tools/permissions/set'(params) {
      const permission = z.object({ toolName: z.string().min(1), permission: z.enum(toolLevels) });
      // The whole list is parsed before the first level is written, so one unknown level in it
      // keeps the others from being set too.
      const { toolPermissions } = z.object({ toolPermissions: z.array(permission) }).parse(params);
      for (const level of toolPermissions)
        store.setToolPermission(level.toolName, level.permission);
      return {};
    },

    /** A call from a page that an extension shows; the user's permissions hold for it too. */
    async 'tools/call'(params, _client, signal) {
      const record = ofSession.extend({
        name: z.string(),
        arguments: z.record(z.string(), z.unknown()).default({}),
      });
      const { sessionId: id, name, arguments: input } = record.parse(params);
      const outcome = await sessions.callFromPage(id, name, input, signal);
      const content = contentsOf(outcome.content);
      // A call that did not run fails the request, with its content as the error text. A tool that
      // ran and failed is a normal answer with `isError`, so the page still gets its content.
      if (outcome.notRun) throw new Error(content.map(({ text }) => text).join('\n'));
      return {
        content,
        isError: outcome.failed,
        ...(outcome.structured && { structuredContent: outcome.structured }),
        ...(outcome.meta && { _meta: outcome.meta }),
      };
    },

    async 'resources/read'(params) {
      const record = ofSession.extend({ uri: z.string(), extensionName: z.string() });
      const { sessionId: id, uri, extensionName } = record.parse(params);
      const { extensions } = await sessions.ready(id);
      // `readResource` looks the name up without blanks and in lower case, so 'My Files' finds the
      // key `myfiles`. It throws for an extension that is not connected, hence the wait for
      // `ready` before.
      return { result: await extensions.readResource(extensionName, uri) };
    },
  };
}
