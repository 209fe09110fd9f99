import { type ReactNode, useRef, useState } from 'react';
import { atFirstUse } from '../lib/atFirstUse.tsx';
import { recordUsageEvent } from '../shell/usageEvents.ts';
import { ComposerAddMenu } from './ComposerAddMenu.tsx';
import { useProblemReport } from './diagnostics/useProblemReport.tsx';
import { GitBranchSwitcher } from './projects/GitBranchSwitcher.tsx';
import { WorkingDirSwitcher } from './projects/WorkingDirSwitcher.tsx';
import type { ComposerSelection } from './sending/selections.ts';
import { type ToolSwitchesHost, useToolSwitches } from './tools/useToolSwitches.tsx';

const DelegateDialog = atFirstUse(
  async () => (await import('./delegation/DelegateDialog.tsx')).DelegateDialog,
);

/** The tools of a chat that does not exist yet, and what is known of the connectors. */
export type NextChatTools = Omit<ToolSwitchesHost, 'sessionId' | 'isActive' | 'ask'>;

interface ChatAddMenuProps {
  /** Null for a chat that the first message creates. */
  sessionId: string | null;
  /** The composer is on the screen. */
  isActive: boolean;
  /** The chat is for questions only. */
  ask: boolean;
  /** The switch for questions only. */
  mode: ReactNode;
  directory: string;
  /** Chooses the folder of a chat without a session. */
  chooseFolder: ((directory: string) => void) | undefined;
  nextChatTools: NextChatTools | undefined;
  /** Adds a text to the draft, on a line of its own. */
  insert: (text: string) => void;
  onFiles: (files: File[]) => void;
  onSelect: (selection: ComposerSelection) => void;
  onTeamPicked: () => void;
  onKnowledge: (() => void) | undefined;
}

/** The "+" of a chat. */
export function ChatAddMenu(props: ChatAddMenuProps) {
  const { sessionId, isActive, ask, directory, insert, onFiles } = props;
  const [isDelegating, setDelegating] = useState(false);
  const chooser = useRef<HTMLInputElement>(null);
  const toolSwitches = useToolSwitches({ sessionId, isActive, ask, ...props.nextChatTools });
  const problemReport = useProblemReport(sessionId);
  return (
    <>
      <input
        ref={chooser}
        type="file"
        multiple
        hidden
        aria-label="本地文件"
        onChange={({ target }) => {
          const files = [...(target.files ?? [])];
          // The same file may be chosen again.
          target.value = '';
          if (files.length === 0) return;
          recordUsageEvent('file');
          onFiles(files);
        }}
      />
      <ComposerAddMenu
        sessionId={sessionId}
        workingDir={directory}
        ask={ask}
        local={() => chooser.current?.click()}
        onInsert={insert}
        onKnowledge={props.onKnowledge}
        onFiles={onFiles}
        onSelect={props.onSelect}
        onTeamPicked={props.onTeamPicked}
        mode={props.mode}
        {...toolSwitches}
        delegate={() => setDelegating(true)}
        extras={
          <>
            <WorkingDirSwitcher
              sessionId={sessionId}
              workingDir={directory}
              chooseFolder={props.chooseFolder}
            />
            {directory && <GitBranchSwitcher dir={directory} />}
            {problemReport.entry}
          </>
        }
      />
      {problemReport.dialog}
      {isDelegating && (
        <DelegateDialog
          sessionId={sessionId}
          ask={ask}
          close={() => setDelegating(false)}
          insert={insert}
        />
      )}
    </>
  );
}
