import { Columns2, FolderTree, GitCompareArrows, Rows2, SearchX } from 'lucide-react';
import { memo, useMemo, useRef, useState, type RefObject, useLayoutEffect } from 'react';
import type { ChangedFileEntry } from '../../agent/activity/turnFileChanges.ts';
import { EmptyState } from '../../shell/ui/EmptyState.tsx';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import { Select } from '../../shell/ui/Select.tsx';
import type { ReviewProps } from '../bodies.tsx';
import { ChangeCounts } from './ChangeCounts.tsx';
import { ChangedFile } from './ChangedFile.tsx';
import { ReviewFiles } from './ReviewFiles.tsx';
import {
  type ChangeRound,
  createRoundsReader,
  findExpanded,
  findRound,
  listFiles,
  type ReviewChoice,
} from './rounds.ts';

interface RoundPickerProps {
  rounds: readonly ChangeRound[];
  round: ChangeRound | undefined;
  choose: (roundId: string) => void;
}

function RoundPicker({ rounds, round, choose }: RoundPickerProps) {
  if (!round) return <b className="pl-0.5 text-sm">变更</b>;
  const options = rounds.map(({ id, number }, index) => ({
    value: id,
    label: index === 0 ? '最近一轮' : `第 ${number} 轮`,
  }));
  return (
    <>
      <Select
        aria-label="选择变更轮次"
        className="h-7 w-auto gap-1 border-border-secondary px-2 text-sm"
        options={options}
        value={round.id}
        onValueChange={choose}
      />
      <ChangeCounts files={round.files} />
    </>
  );
}

function NoFiles({ hasRound }: { hasRound: boolean }) {
  return (
    <EmptyState
      icon={hasRound ? SearchX : GitCompareArrows}
      title={hasRound ? '未找到匹配的文件' : '还没有记录到文件变更'}
      className="h-full content-center"
    >
      {hasRound ? '请尝试其他文件名' : '可在文件树中打开项目文件。'}
    </EmptyState>
  );
}

const SPLIT_PX = 800;

/** Whether the old and the new text have room side by side. */
function useHasRoom(element: RefObject<HTMLElement | null>): boolean {
  const [hasRoom, setHasRoom] = useState(false);
  useLayoutEffect(() => {
    const measure = () => setHasRoom((element.current?.clientWidth ?? 0) >= SPLIT_PX);
    measure();
    const observer = new ResizeObserver(measure);
    if (element.current) observer.observe(element.current);
    return () => observer.disconnect();
  }, [element]);
  return hasRoom;
}

type RoundsProps = Omit<ReviewProps, 'messages'> & { rounds: readonly ChangeRound[] };

const Rounds = memo(function Rounds({ rounds, root, open, request, path }: RoundsProps) {
  const [choice, setChoice] = useState<ReviewChoice>({ filter: '', expanded: path || undefined });
  const page = useRef<HTMLDivElement>(null);
  const hasRoom = useHasRoom(page);
  const [chosenSplit, setSplit] = useState<boolean>();
  const split = chosenSplit ?? hasRoom;
  const [hasTree, setHasTree] = useState(true);
  const list = useRef<HTMLUListElement>(null);
  const round = findRound(rounds, choice.roundId, request);
  const files = listFiles(round, choice.filter);
  const expanded = findExpanded(files, root, choice.expanded);
  // A newer round must not take away what the user has begun to read.
  const choose = (change: Partial<ReviewChoice>) =>
    setChoice({ ...choice, roundId: round?.id, ...change });

  function reveal(file: ChangedFileEntry) {
    choose({ expanded: file.path });
    requestAnimationFrame(() => list.current?.children[files.indexOf(file)]?.scrollIntoView());
  }

  return (
    <div ref={page} className="@container flex min-h-0 flex-1 flex-col">
      <div className="flex h-11 shrink-0 items-center gap-2 px-3">
        <RoundPicker
          rounds={rounds}
          round={round}
          choose={(roundId) => setChoice({ roundId, filter: '' })}
        />
        <span className="mr-auto shrink-0 text-xs text-text-tertiary tabular-nums">
          {round?.files.length ?? 0} 个文件
        </span>
        <IconButton
          size="sm"
          label={split ? '切换为行内对比' : '切换为左右对比'}
          onClick={() => setSplit(!split)}
        >
          {split ? <Rows2 aria-hidden /> : <Columns2 aria-hidden />}
        </IconButton>
        <IconButton
          size="sm"
          label="显示或隐藏文件树"
          aria-pressed={hasTree}
          onClick={() => setHasTree(!hasTree)}
        >
          <FolderTree aria-hidden />
        </IconButton>
      </div>
      <div className="flex min-h-0 flex-1 flex-col @xl:flex-row">
        <section
          aria-label="代码变更"
          className="min-h-0 min-w-0 flex-1 overflow-y-auto px-3 pt-px pb-3"
        >
          {files.length === 0 && <NoFiles hasRound={round !== undefined} />}
          <ul ref={list} key={round?.id} className="space-y-2">
            {files.map((file) => (
              <ChangedFile
                key={file.path}
                file={file}
                isExpanded={file === expanded}
                toggle={() => choose({ expanded: file === expanded ? '' : file.path })}
                open={open}
                request={request}
                split={split}
              />
            ))}
          </ul>
        </section>
        {hasTree && (
          <ReviewFiles
            root={root}
            revision={rounds}
            files={files}
            expanded={expanded}
            filter={choice.filter}
            setFilter={(filter) => choose({ filter, expanded: undefined })}
            reveal={reveal}
            open={open}
          />
        )}
      </div>
    </div>
  );
});

/** What the agent changed in files, turn by turn, and the files of the project. */
export function Review({ messages, ...rest }: ReviewProps) {
  const readRounds = useMemo(() => createRoundsReader(rest.root), [rest.root]);
  return <Rounds {...rest} rounds={readRounds(messages)} />;
}
