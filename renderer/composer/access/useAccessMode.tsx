import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react';
import {
  applyComposerAccess,
  type ComposerAccessPolicy,
  currentPolicy,
  REVIEW,
} from '../../agent/decisions/accessMode.ts';
import type { Session, SessionMode } from '../../agent/session/sessions.ts';
import { useSettledSession } from '../../agent/conversation/liveSession.ts';
import { useConfig } from '../../shell/config/ConfigContext.tsx';
import { showConfirmDialog } from '../../shell/dialogs/messageBox.ts';
import { showErrorToast } from '../../shell/toasts/toasts.ts';
import {
  type AccessDefault,
  projectAccessKey,
  saveAccessDefault,
  startedInReview,
  useAccessDefault,
} from './accessDefaults.ts';
import { AccessModeMenu } from './AccessModeMenu.tsx';
import { AskOnlySwitch } from './AskOnlySwitch.tsx';

interface AccessMode {
  /** The menu of the modes. */
  readonly access: ReactNode;
  /** The switch for questions only. */
  readonly mode: ReactNode;
  readonly policy: ComposerAccessPolicy;
  /** The key of the chat's project; nothing for a chat without one. */
  readonly project: string | undefined;
  /** Nothing may be sent: the access is being switched, or not known yet. */
  readonly busy: boolean;
}

/** A choice for a chat that has no session yet. */
interface DraftChoice {
  readonly revision: number | undefined;
  readonly project: string | undefined;
  readonly policy: ComposerAccessPolicy;
}

function confirmFullAccess(
  stored: AccessDefault | null | undefined,
  signal: AbortSignal,
): Promise<boolean> {
  const scope = !stored
    ? '此设置仅对本次会话生效。'
    : stored.project
      ? '此账号在本机该项目下的所有会话都将沿用这项设置。'
      : '此账号在本机新建的无项目会话也会默认开启，可随时关闭。';
  return showConfirmDialog(
    {
      title: '允许完全访问？',
      message: scope,
      detail: '工具可自动操作电脑、网页和文件，可能修改或删除资料。',
      confirmLabel: '允许完全访问',
      tone: 'warning',
      icon: 'shield',
    },
    signal,
  );
}

/** Asks before full access is given. A question about a `state` that is gone must not be answered. */
function useFullAccessQuestion(
  stored: AccessDefault | null | undefined,
  state: string,
): () => Promise<boolean> {
  const asking = useRef<AbortController>(undefined);
  useEffect(() => () => asking.current?.abort(), [state]);
  return async () => {
    if (asking.current && !asking.current.signal.aborted) return false;
    const question = new AbortController();
    asking.current = question;
    const isConfirmed = await confirmFullAccess(stored, question.signal);
    const isCurrent = !question.signal.aborted;
    question.abort();
    return isConfirmed && isCurrent;
  };
}

/** Gives a session the access that is the default of its project, which all its sessions follow. */
function useProjectDefault(
  session: Session | undefined,
  stored: AccessDefault | null | undefined,
  policy: ComposerAccessPolicy,
  isFree: boolean,
) {
  /** The default that could not be applied or saved; it is not tried again. */
  const [failed, setFailed] = useState('');
  /** The session whose access the user has chosen before the default was known. */
  const [chosenFor, setChosenFor] = useState('');
  const [attempts, setAttempts] = useState(0);
  const isApplying = useRef(false);
  const combination = (approval = stored?.approval) =>
    JSON.stringify([session?.id, stored?.project, stored?.revision, approval]);
  const isDue =
    session !== undefined &&
    stored?.project !== undefined &&
    stored.approval !== undefined &&
    stored.approval !== policy.approval &&
    !policy.ask &&
    isFree &&
    session.id !== chosenFor &&
    !(stored.approval === 'auto' && startedInReview.has(session.id)) &&
    failed !== combination();

  const apply = useEffectEvent(async () => {
    if (!session || !stored?.approval || isApplying.current) return;
    const attempted = combination();
    isApplying.current = true;
    try {
      await applyComposerAccess(session, { ask: false, approval: stored.approval });
    } catch (error) {
      console.error('Failed to apply the access of the project:', error);
      setFailed(attempted);
      showErrorToast({
        title: '未能应用项目权限',
        msg: '请检查扩展的权限规则，当前会话仍需审核。',
      });
    }
    isApplying.current = false;
    setAttempts((count) => count + 1);
  });
  // This runs again after each attempt: the default may have changed meanwhile.
  useEffect(() => {
    // oxlint-disable-next-line react/set-state-in-effect -- only once the agent has answered
    if (isDue) void apply();
  }, [isDue, attempts]);

  return {
    /** The session has another access, for a moment. */
    isDue,
    follow: () => {
      setFailed('');
      setChosenFor('');
      if (session) startedInReview.delete(session.id);
    },
    keepChoice: () => setChosenFor(session?.id ?? ''),
    ignore: ({ approval }: AccessDefault) => setFailed(combination(approval)),
  };
}

/** How much the agent may do in a chat, and the controls to change that. */
export function useAccessMode(
  sessionId: string | null,
  workingDir: string,
  groupId?: string,
): AccessMode {
  const { config } = useConfig();
  const snapshot = useSettledSession(sessionId ?? '');
  const session = snapshot?.session;
  const project = projectAccessKey(sessionId, session?.working_dir ?? workingDir, groupId);
  const stored = useAccessDefault(project);
  const [isSwitching, setSwitching] = useState(false);
  const [draftChoice, setDraftChoice] = useState<DraftChoice>();

  const configured = config['NIMBREL_MODE'];
  const fallback: ComposerAccessPolicy = stored?.approval
    ? { ask: false, approval: stored.approval }
    : currentPolicy(undefined, typeof configured === 'string' ? configured : undefined);
  // What was chosen before the account was known still holds, but for full access.
  const isChosenBefore =
    draftChoice?.revision === undefined && draftChoice?.policy.approval !== 'auto';
  const isChosen =
    (isChosenBefore || draftChoice.revision === stored?.revision) &&
    draftChoice?.project === project;
  const policy =
    sessionId === null
      ? (isChosen && draftChoice?.policy) || fallback
      : currentPolicy(sessionId, session?.nimbrel_mode);

  const isRunning =
    snapshot?.chatState !== 'idle' || snapshot.activePromptAttemptId || snapshot.activeRunId;
  const isUnready = sessionId !== null && (!session || Boolean(isRunning));
  const isLocked = isSwitching || stored === undefined || isUnready;
  const isCancelling = Boolean(snapshot?.pendingCancelPromptAttemptId);

  const projectDefault = useProjectDefault(session, stored, policy, !isLocked && !isCancelling);
  const { ask, approval } = policy;
  const state = [sessionId, stored, isLocked, projectDefault.isDue, ask, approval];
  const askForFullAccess = useFullAccessQuestion(stored, JSON.stringify(state));

  async function choose(next: ComposerAccessPolicy, persist: boolean): Promise<void> {
    if (isLocked || projectDefault.isDue) return;
    if (sessionId === null && !(stored && persist)) {
      setDraftChoice({ revision: stored?.revision, project, policy: next });
      return;
    }
    setSwitching(true);
    try {
      if (session) await applyComposerAccess(session, next);
      if (!stored) projectDefault.keepChoice();
      if (stored && persist) await saveDefault(stored, next.approval);
    } catch (error) {
      console.error('Failed to switch the access:', error);
      showErrorToast({
        title: '访问模式未能切换',
        msg: '请检查扩展是否可用。必须审核或已禁用的工具不允许完全访问。',
      });
    } finally {
      setSwitching(false);
    }
  }

  async function saveDefault(known: AccessDefault, chosen: SessionMode): Promise<void> {
    try {
      await saveAccessDefault(known, chosen);
      projectDefault.follow();
      setDraftChoice(undefined);
    } catch (error) {
      console.error('Failed to save the default access:', error);
      // The old default still stands; it must not undo what the user has just chosen.
      projectDefault.ignore(known);
      showErrorToast({
        title: '新会话默认权限未保存',
        msg: '请检查当前账号和本机存储后重试。',
      });
    }
  }

  async function toggle(mode: SessionMode): Promise<void> {
    const isOn = approval === mode;
    if (mode === 'auto' && !isOn && stored?.approval !== 'auto' && !(await askForFullAccess()))
      return;
    await choose({ ask: false, approval: isOn ? 'approve' : mode }, true);
  }

  const off = sessionId === null ? fallback : REVIEW;
  return {
    access: (
      <AccessModeMenu
        policy={policy}
        isLocked={isLocked || projectDefault.isDue}
        isSwitching={isSwitching}
        isCancelling={isCancelling}
        scope={!stored ? 'session' : project ? 'project' : 'account'}
        toggle={(mode) => void toggle(mode)}
      />
    ),
    mode: (
      <AskOnlySwitch
        checked={ask}
        disabled={isLocked}
        onChange={(isOn) => void choose(isOn ? { ask: true, approval: 'approve' } : off, false)}
      />
    ),
    policy,
    project,
    busy:
      isSwitching ||
      projectDefault.isDue ||
      (stored === undefined && (sessionId === null || project !== undefined)),
  };
}
