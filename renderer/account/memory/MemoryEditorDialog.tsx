/*
 * Shows the memory dialog: a switch for the memory extension above tabs for personal and project
 * memories, with the category editor inside. The chat in the address decides which project folder
 * is meant, and each change of scope or folder empties the editor and loads that place. Changing
 * the tab or closing passes through leaveMemory first. The editor's contents live in the
 * memoryEditor store, which also lets the switch see that a save is running.
 */
import { Check } from 'lucide-react';
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useLocation } from 'react-router';
import type { MemoryScope } from '../../../shared/account.ts';
import { useSettledSession } from '../../agent/conversation/liveSession.ts';
import { useStore } from '../../lib/store.ts';
import { isTaskWorkspaceDir } from '../../sessions/sidebarState.ts';
import { useConfig } from '../../shell/config/ConfigContext.tsx';
import { useFormEdits } from '../../shell/navigation/unsavedEdits.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { SettingRow } from '../../shell/ui/SettingRow.tsx';
import { Tabs, TabsContent, TabsList, TabsTrigger } from '../../shell/ui/Tabs.tsx';
import { DialogFrame } from '../../shell/ui/DialogFrame.tsx';
import { MemoryCategories } from './MemoryCategories.tsx';
import {
  isMemoryEdited,
  leaveMemory,
  memoryEditor,
  showMemories,
  switchMemory,
} from './memoryEditor.ts';

/** The project of the chat on screen. The folder of a single task is none: no other chat has it. */
function useProjectFolder(): string | undefined {
  const { pathname, search } = useLocation();
  // False on other pages and null when the parameter is missing; the session hook is called in
  // either case, since hooks must run in the same order at each render.
  const sessionId = pathname === '/pair' && new URLSearchParams(search).get('resumeSessionId');
  const folder = useSettledSession(sessionId || '')?.session?.working_dir;
  // Undefined also until the session and its folder are known, so the project tab can become
  // available after the dialog has opened.
  return folder && !isTaskWorkspaceDir(folder) ? folder : undefined;
}

export function MemoryEditorDialog({ onClose }: { onClose: () => void }) {
  const folder = useProjectFolder();
  // What the user picked last, which is not always what is shown.
  const [chosen, setChosen] = useState<MemoryScope>('personal');
  // The switch does not get the focus: the Enter that opened the dialog may come twice.
  const firstFocus = useRef<HTMLButtonElement>(null);
  // Without a folder the personal memories are shown, but the choice is kept and applies again as
  // soon as a folder is there.
  const scope = folder ? chosen : 'personal';
  // Left undefined for the personal scope, so that a changing folder does not run the effect below
  // and empty the editor while personal memories are being edited.
  const project = scope === 'project' ? folder : undefined;
  useFormEdits('memory', useStore(memoryEditor, isMemoryEdited));
  // A later effect would show the entries of the former place for a moment.
  useLayoutEffect(() => void showMemories(scope, project), [scope, project]);
  // The tabs are controlled: a click merely asks leaveMemory to store the new scope, so the old
  // tab stays selected if the user keeps the typed text. The single content panel takes the
  // current scope as its value and is therefore the active one in both tabs.
  return (
    <DialogFrame
      title="记忆与进化"
      description="自动提炼长期偏好和项目约定。可在这里查看、编辑或删除；新会话启动时载入。"
      className="h-[600px] sm:max-w-[720px]"
      holdsInput
      initialFocus={firstFocus}
      onClose={() => void leaveMemory(onClose)}
    >
      <MemorySwitch />
      <Tabs
        value={scope}
        onValueChange={(next: MemoryScope) => void leaveMemory(() => setChosen(next))}
        className="flex min-h-0 flex-1 flex-col gap-3"
      >
        <div className="flex items-center gap-3">
          <TabsList aria-label="记忆范围">
            <TabsTrigger ref={firstFocus} value="personal">
              个人偏好
            </TabsTrigger>
            <TabsTrigger value="project" disabled={!folder}>
              当前项目记忆
            </TabsTrigger>
          </TabsList>
          {project && (
            <p className="min-w-0 truncate text-xs text-text-secondary" title={project}>
              当前项目：{project}
            </p>
          )}
        </div>
        <TabsContent value={scope} tabIndex={-1} className="flex min-h-0 flex-1 gap-4 outline-none">
          <MemoryCategories />
        </TabsContent>
      </Tabs>
    </DialogFrame>
  );
}

function MemorySwitch() {
  const { extensionsList, getExtensions, setExtensionEnabled } = useConfig();
  const isSaving = useStore(memoryEditor, (editor) => editor.isSaving);
  // Undefined when the list has no such extension; the button is then really disabled and shown as
  // off.
  const memory = extensionsList.find(({ name }) => name === 'memory');
  const isOn = memory?.enabled ?? false;
  // Another window may have switched the memory on or off.
  useEffect(() => void getExtensions(true).catch(() => undefined), [getExtensions]);
  // Handed to switchMemory, which calls it inside the same guard that saving and deleting use and
  // reports the outcome.
  const store = (enabled: boolean) => setExtensionEnabled(memory?.configKey ?? 'memory', enabled);
  // During a save the button is only marked as disabled, so it keeps the focus; a click then still
  // reaches switchMemory, which returns without doing anything.
  return (
    <div className="border-b">
      <SettingRow
        label="个人记忆"
        description="开启后，Orvane 会在对话结束后异步提炼稳定偏好并自动保存，提炼会消耗积分；每个会话有限次提炼。"
        control={
          <Button
            size="sm"
            variant={isOn ? 'secondary' : 'outline'}
            className="w-22 aria-disabled:opacity-50"
            aria-pressed={isOn}
            aria-disabled={isSaving || !memory}
            disabled={!memory}
            onClick={() => void switchMemory(!isOn, store)}
          >
            {isOn && <Check aria-hidden />}
            {isOn ? '已开启' : '开启'}
          </Button>
        }
      />
    </div>
  );
}
