import { useEffect, useRef, useState } from 'react';
import { desktopBridge } from '../../agent/bridge.ts';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import {
  acpExportSession,
  acpListOpenSessions,
  type SessionListItem,
} from '../../agent/session/sessions.ts';
import { cutText } from '../../../shared/cutText.ts';
import { createScheduledTask, lastUserTextOfSession, type TaskSubmission } from './newTask.ts';
import { getTaskOwnerId } from './taskMetadata.ts';
import { listTaskModels, type TaskModelChoices } from './taskModels.ts';
import { taskTemplates, templateToPrompt } from './taskTemplates.ts';

/** What fills the form at first: nothing, a conversation or a template. */
export type TaskOrigin = 'blank' | 'session' | 'template';

export const TASK_NAME_LENGTH = 80;
const RECENT_SESSIONS = 100;

export type NewTask = ReturnType<typeof useNewTask>;

/** What the user enters; the provider goes with the models. */
interface TaskForm extends Omit<TaskSubmission, 'provider'> {
  /** The sidebar's group of the project. */
  groupId: string;
}

const emptyForm: TaskForm = {
  name: '',
  prompt: '',
  model: '',
  project: '',
  groupId: '',
  references: [],
  extensionsAllowed: false,
  frequency: 'daily',
  interval: 1,
  weekday: 1,
  monthDay: 1,
  time: '09:00',
};

const listConversations = (): Promise<SessionListItem[]> =>
  acpListOpenSessions(RECENT_SESSIONS, ({ sessionType }) => sessionType !== 'scheduled');

/** The form of a new task, from its opening until the agent has taken the task. */
export function useNewTask(origin: TaskOrigin, onCreated: () => void) {
  const [form, setForm] = useState(emptyForm);
  /** The prompt as a template or a conversation gave it. */
  const [given, setGiven] = useState('');
  const [choices, setChoices] = useState<TaskModelChoices>();
  const [owner, setOwner] = useState('');
  const [sessions, setSessions] = useState<readonly SessionListItem[]>();
  const [activity, setActivity] = useState<'loading' | 'creating'>();
  const [error, setError] = useState('');
  const [attempt, setAttempt] = useState(0);
  const isSubmitting = useRef(false);
  const change = (changes: Partial<TaskForm>) => setForm((former) => ({ ...former, ...changes }));

  useEffect(() => {
    let isWanted = true;
    const fail = (text: string) => isWanted && setError(text);
    Promise.all([listTaskModels(), getTaskOwnerId()]).then(
      ([found, ownerId]) => {
        if (!isWanted) return;
        setChoices(found);
        setOwner(ownerId);
        // The model that was chosen before another try stays.
        setForm(({ model, ...rest }) => ({
          ...rest,
          model: found.models.includes(model) ? model : found.selected,
        }));
      },
      (failure: unknown) => fail(getErrorMessage(failure) || '无法获取账号或模型。'),
    );
    if (origin === 'session') {
      listConversations().then(
        (found) => isWanted && setSessions(found),
        () => fail('读取最近对话失败，请重试。'),
      );
    }
    return () => {
      isWanted = false;
    };
  }, [origin, attempt]);

  /** Keeps the form locked while `read` works; answers what to change in it. */
  async function load(
    read: () => Promise<Partial<TaskForm>>,
    describe: (failure: unknown) => string,
  ): Promise<void> {
    if (activity) return;
    setError('');
    setActivity('loading');
    try {
      change(await read());
    } catch (failure) {
      setError(describe(failure));
    } finally {
      setActivity(undefined);
    }
  }

  return {
    form,
    change,
    choices,
    sessions,
    activity,
    error,
    /** The user has written at the prompt. */
    isWritten: form.prompt.trim() !== '' && form.prompt !== given,
    canRetry: !choices || (origin === 'session' && !sessions),

    retry: () => {
      setError('');
      setAttempt((count) => count + 1);
    },

    /** Takes name and prompt from the template of this place in the list. */
    takeTemplate: (index: number) => {
      const template = taskTemplates[index];
      if (!template) return;
      setError('');
      const prompt = templateToPrompt(template);
      setGiven(prompt);
      change({ name: template.title, prompt });
    },

    /** Takes name and prompt from one of the `sessions`. */
    takeSession: ({ id, name }: SessionListItem) =>
      load(
        async () => {
          const prompt = lastUserTextOfSession(await acpExportSession(id));
          setGiven(prompt);
          return { name: cutText(name, TASK_NAME_LENGTH), prompt };
        },
        (failure) => getErrorMessage(failure) || '未能读取对话。',
      ),

    addReference: () =>
      load(
        async () => {
          const path = await desktopBridge.selectFileOrDirectory();
          const { references } = form;
          return path && !references.includes(path) ? { references: [...references, path] } : {};
        },
        () => '无法打开文件选择窗口，请重试。',
      ),

    submit: async () => {
      if (!choices || activity || isSubmitting.current) return;
      isSubmitting.current = true;
      setActivity('creating');
      setError('');
      try {
        await createScheduledTask({ ...form, provider: choices.provider }, owner);
      } catch (failure) {
        setError(getErrorMessage(failure) || '创建失败，请检查任务内容和本机调度服务。');
        setActivity(undefined);
        isSubmitting.current = false;
        return;
      }
      onCreated();
    },
  };
}
