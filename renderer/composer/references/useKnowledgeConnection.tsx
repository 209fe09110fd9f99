import { type ReactNode, useMemo, useState } from 'react';
import { atFirstUse } from '../../lib/atFirstUse.tsx';
import { showErrorToast } from '../../shell/toasts/toasts.ts';
import {
  type KnowledgeBindingTarget,
  setKnowledgeBindings,
  useKnowledgeBindings,
} from '../../team/knowledge/knowledgeBindings.ts';
import { useTeamScope } from '../../team/teamScope.ts';
import { KnowledgeChip } from './KnowledgeChip.tsx';

const EnterpriseKnowledgeConnect = atFirstUse(
  async () => (await import('./EnterpriseKnowledgeConnect.tsx')).EnterpriseKnowledgeConnect,
);

interface KnowledgeConnection {
  /** Undefined without an account, and in a chat for questions only. */
  readonly target: KnowledgeBindingTarget | undefined;
  /** Opens the choice of knowledge bases. */
  readonly connect: (() => void) | undefined;
  /** What the chat is connected to. */
  readonly chip: ReactNode;
  readonly dialog: ReactNode;
}

interface KnowledgeHost {
  /** Null for a chat that its first message creates. */
  readonly sessionId: string | null;
  /** The key of the chat's project. */
  readonly project: string | undefined;
  /** The chat is for questions only. */
  readonly ask: boolean;
  /** Called when what had the focus is gone. */
  readonly focusInput: () => void;
}

/** The knowledge bases that the messages of a chat are looked up in, and how to choose them. */
export function useKnowledgeConnection(host: KnowledgeHost): KnowledgeConnection {
  const { sessionId, project, ask, focusInput } = host;
  const scope = useTeamScope();
  const target = useMemo(
    () => (scope && !ask ? { scope, project, session: sessionId ?? undefined } : undefined),
    [scope, project, sessionId, ask],
  );
  const bases = useKnowledgeBindings(target);
  /** Where the choice was opened: in another place it is another one. */
  const [openFor, setOpenFor] = useState<KnowledgeBindingTarget>();
  if (!target) return { target, connect: undefined, chip: null, dialog: null };

  const connect = () => setOpenFor(target);
  function disconnect(from: KnowledgeBindingTarget): void {
    try {
      setKnowledgeBindings(from, []);
    } catch {
      showErrorToast({ msg: '无法保存连接，请检查本机存储。' });
    }
    focusInput();
  }
  return {
    target,
    connect,
    chip: bases.length > 0 && (
      <KnowledgeChip bases={bases} open={connect} disconnect={() => disconnect(target)} />
    ),
    dialog: openFor === target && (
      <EnterpriseKnowledgeConnect
        location={target}
        selected={bases}
        close={() => {
          setOpenFor(undefined);
          requestAnimationFrame(focusInput);
        }}
      />
    ),
  };
}
