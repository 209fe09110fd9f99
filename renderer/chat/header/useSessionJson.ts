/*
 * Loads the JSON of a session on request and keeps the state of the dialog that shows it. `open`
 * picks a loader by kind; both loaders return the value for the tree and the indented text for
 * copying. A counter ties each answer to its request, so only the newest one may change the state.
 */
import { useRef, useState } from 'react';
import { z } from 'zod';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import { getDiagnostics } from '../../agent/session/diagnostics.ts';
import { acpExportSession } from '../../agent/session/sessions.ts';
import { useIntl } from '../../shell/i18n.ts';
import { toastService } from '../../shell/toasts/toasts.ts';
import { parseJsonLoose, parseJsonPretty } from './jsonTree.ts';
import { sessionActionsHeaderMessages as texts } from './sessionActionsMessages.ts';

/** The session as the agent keeps it, or what was last said between agent and model. */
export type SessionJsonKind = 'session' | 'modelInteractions';

interface SessionJson {
  readonly value: unknown;
  readonly text: string;
}

/**
 * A report of another shape makes `parse` throw, which ends in the error message of `open`.
 */
const diagnosticsReport = z.object({
  logs: z.object({
    llm: z.array(z.object({ path: z.string(), truncated: z.boolean(), content: z.string() })),
  }),
});

/** Reads the logs, with their lines as JSON as far as they are. */
async function loadModelInteractions(sessionId: string): Promise<SessionJson> {
  const report = await getDiagnostics(sessionId, 'full');
  // Blank lines are dropped, and a line that is no JSON stays a string: three lines `{"a":1}`,
  // blank and `end` give [{ a: 1 }, 'end'].
  const value = diagnosticsReport.parse(report).logs.llm.map(({ path, truncated, content }) => ({
    path,
    truncated,
    entries: content
      .split('\n')
      .filter((line) => line.trim())
      .map(parseJsonLoose),
  }));
  return { value, text: JSON.stringify(value, null, 2) };
}

async function loadSession(sessionId: string): Promise<SessionJson> {
  // Strict, unlike the log lines: an export that is no JSON counts as a failure.
  const { value, pretty } = parseJsonPretty(await acpExportSession(sessionId));
  return { value, text: pretty };
}

const loaders = { session: loadSession, modelInteractions: loadModelInteractions };

/** What the JSON dialog of a session shows. An answer that comes too late is dropped. */
export function useSessionJson(sessionId: string) {
  const { formatMessage } = useIntl();
  const [isOpen, setOpen] = useState(false);
  /** Stays while the dialog fades away. */
  const [kind, setKind] = useState<SessionJsonKind>('session');
  const [json, setJson] = useState<SessionJson>();
  const latest = useRef(0);

  function close(): void {
    // Makes a request that is still running out of date, so its answer cannot reach a closed
    // dialog.
    latest.current += 1;
    setOpen(false);
  }

  async function open(wanted: SessionJsonKind): Promise<void> {
    latest.current += 1;
    const request = latest.current;
    setOpen(true);
    setKind(wanted);
    // Removes the former JSON, which would otherwise stand under the new title and keep `loading`
    // unset.
    setJson(undefined);
    try {
      const loaded = await loaders[wanted](sessionId);
      if (request === latest.current) setJson(loaded);
    } catch (error) {
      // The failure of an outdated request is dropped without a message.
      if (request !== latest.current) return;
      close();
      const failed = wanted === 'session' ? texts.jsonFailed : texts.modelInteractionsFailed;
      const text = getErrorMessage(error, 'Unknown error');
      toastService.error({ msg: formatMessage(failed, { error: text }) });
    }
  }

  return { isOpen, kind, json, loading: isOpen && !json ? kind : undefined, open, close };
}
