import { Paperclip, Plus, X } from 'lucide-react';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { classes } from '../shell/classes.ts';
import { kindIcons } from '../shell/kindIcons.ts';
import { Popover, PopoverContent, PopoverTrigger } from '../shell/ui/Popover.tsx';
import { addMenuCloseContext } from './addMenuClose.ts';
import { AddMenuEntries, type MenuContent } from './AddMenuEntries.tsx';
import { employeeOfSession } from '../team/employeeSessions.ts';
import { PickDivider, PickItem } from './PickList.tsx';
import { ExpertPicker } from './pickers/ExpertPicker.tsx';
import { TeamPicker } from './pickers/TeamPicker.tsx';
import { ReferencePickerSwitch } from './references/ReferencePickerSwitch.tsx';
import type { ComposerSelection } from './sending/selections.ts';
import { ShareLinkInserter } from './ShareLinkInserter.tsx';
import { SkillPicker } from './skills/SkillPicker.tsx';

interface ComposerAddMenuProps {
  /** The chat is for questions only. */
  ask: boolean;
  /** Null for a chat that does not exist yet. */
  sessionId: string | null;
  workingDir: string;
  /** Opens the chooser for files of this computer. */
  local: () => void;
  /** What the host adds to the files, such as the folder that the agent works in. */
  extras?: ReactNode;
  /** The switch for questions only. */
  mode: ReactNode;
  /** Opens the dialog for sub-agents. */
  delegate: () => void;
  /** Opens the choice of knowledge bases; without it there is none. */
  onKnowledge?: (() => void) | undefined;
  /** Attaches files to the next message. */
  onFiles: (files: File[]) => void;
  /** Puts a text into the draft. */
  onInsert: (text: string) => void;
  onSelect: (selection: ComposerSelection) => void;
  onTeamPicked: () => void;
  /** The switches of the agent's tools. */
  tools?: ReactNode;
  connectors?: ReactNode;
  /** The connectors in use; they get a button of their own. */
  connectorSummary?: { readonly label: string; readonly icons: ReactNode } | undefined;
}

const triggerClass =
  'h-7 min-w-7 shrink-0 place-items-center rounded-md text-text-secondary transition-colors duration-[120ms] not-disabled:hover:bg-background-tertiary not-disabled:hover:text-text-primary aria-expanded:bg-background-tertiary aria-expanded:text-text-primary disabled:opacity-50';
/** The menu and its widest panel, with a margin. */
const FULL_WIDTH = 528;
const COLUMN_WIDTH = 192;

/** The "+" of a composer: everything that can go into a message besides typed text. */
export function ComposerAddMenu(props: ComposerAddMenuProps) {
  const { sessionId, workingDir, ask, onInsert, onFiles, onSelect } = props;
  const [open, setOpen] = useState<'menu' | 'connectors'>();
  /** What opens in place of the menu. */
  const [picker, setPicker] = useState<'screenshot' | 'library'>();
  const entries = useRef<HTMLDivElement>(null);
  const close = () => setOpen(undefined);
  const toggle = (name: typeof open) => (isOpen: boolean) => {
    if (isOpen) setOpen(name);
    else setOpen((current) => (current === name ? undefined : current));
  };
  useEffect(() => {
    if (!open) return;
    window.addEventListener('resize', close);
    return () => window.removeEventListener('resize', close);
  }, [open]);

  const closing = (act: () => void) => () => {
    close();
    act();
  };
  const references = {
    workingDir,
    employee: Boolean(sessionId && employeeOfSession(sessionId)),
    onClose: () => {
      close();
      setPicker(undefined);
    },
    onInsert: (text: string) => {
      references.onClose();
      onInsert(text);
    },
    onFiles: (files: File[]) => {
      references.onClose();
      onFiles(files);
    },
  };
  const hosted = (element: ReactNode) =>
    element && <addMenuCloseContext.Provider value={close}>{element}</addMenuCloseContext.Provider>;
  const content: MenuContent = {
    files: (
      <>
        <PickItem onClick={closing(props.local)}>
          <Paperclip aria-hidden />
          本地文件
        </PickItem>
        <PickItem onClick={closing(() => setPicker('library'))}>
          <kindIcons.library aria-hidden />
          资料库
        </PickItem>
        {props.extras && (
          <>
            <PickDivider />
            {hosted(props.extras)}
          </>
        )}
        <PickDivider />
        <ShareLinkInserter onInsert={references.onInsert} />
      </>
    ),
    knowledge: !ask && props.onKnowledge && closing(props.onKnowledge),
    group: <ReferencePickerSwitch mode="group" {...references} />,
    screenshot: closing(() => setPicker('screenshot')),
    mode: props.mode,
    experts: <ExpertPicker sessionId={sessionId} close={close} onSelect={onSelect} />,
    teams: <TeamPicker sessionId={sessionId} close={close} onPicked={props.onTeamPicked} />,
    skills: (
      <SkillPicker
        workingDir={workingDir}
        close={close}
        onSelect={onSelect}
        tools={hosted(props.tools)}
        inlineSources={ask}
      />
    ),
    connections: hosted(props.connectors),
    agents: closing(props.delegate),
  };

  const Icon = open === 'menu' ? X : Plus;
  return (
    <>
      <Popover open={open === 'menu'} onOpenChange={toggle('menu')}>
        <PopoverTrigger
          aria-label="添加"
          title="可添加文件、专家、团队、技能、连接器"
          className={classes('grid', triggerClass)}
        >
          <Icon aria-hidden strokeWidth={1.75} className="size-4" />
        </PopoverTrigger>
        <PopoverContent
          side="top"
          align="start"
          sideOffset={8}
          // There must be room for the panels, which do not count as a part of the menu.
          collisionPadding={{ top: 8, bottom: 8, left: 8, right: FULL_WIDTH - COLUMN_WIDTH }}
          // An entry with the focus would open its panel.
          initialFocus={entries}
          className="overflow-visible border-0 bg-transparent p-0 shadow-none data-ending-style:scale-100 data-starting-style:scale-100"
        >
          <AddMenuEntries ref={entries} content={content} />
        </PopoverContent>
      </Popover>
      {picker && <ReferencePickerSwitch mode={picker} {...references} />}
      {props.connectorSummary && (
        <Popover open={open === 'connectors'} onOpenChange={toggle('connectors')}>
          <PopoverTrigger
            aria-label="打开连接器"
            title={props.connectorSummary.label}
            className={classes('inline-flex items-center gap-0.5 px-1', triggerClass)}
          >
            {props.connectorSummary.icons}
          </PopoverTrigger>
          <PopoverContent side="top" align="start" sideOffset={8} className="w-62 p-1">
            {content.connections as ReactNode}
          </PopoverContent>
        </Popover>
      )}
    </>
  );
}
