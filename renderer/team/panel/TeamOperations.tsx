/*
 * Offers the actions beside a chat: managing the team's members, and boxes for enterprise
 * documents, the film library and the task centre. The team decides which buttons appear, and one
 * box at most is open below them. Opening a box only sets local state, while managing members and
 * the schedules lead to other routes.
 */
import { useState } from 'react';
import { useNavigate } from 'react-router';
import { atFirstUse } from '../../lib/atFirstUse.tsx';
import { Button } from '../../shell/ui/Button.tsx';
import { TaskCenterButtons } from '../board/TaskCenterButtons.tsx';
import { expertTeams } from '../expertTeams.ts';
import { useTeamScope } from '../teamScope.ts';
import { ProjectSearchBox } from './ProjectSearchBox.tsx';

interface TeamOperationsProps {
  sessionId: string;
  /** Empty for a chat without a team. */
  teamId: string;
  /** Puts a text into the chat's text box as a quotation. */
  quote: ((text: string) => void) | undefined;
}

type Box = 'knowledge' | 'film' | 'tasks';

/** The director needs the documents of every role. */
const WHOLE_CREW = 'director';

/**
 * The import sits inside a function, so the film module isn't among the static imports that load
 * together with this one.
 */
const FilmLibrary = atFirstUse(
  async () => (await import('../../film/FilmLibrary.tsx')).FilmLibrary,
  <output className="text-text-secondary">正在读取影视资料…</output>,
);

/** What the user does for a chat's team beside talking to it. */
export function TeamOperations({ sessionId, teamId, quote }: TeamOperationsProps) {
  const navigate = useNavigate();
  const scope = useTeamScope();
  const [opened, setOpened] = useState<Box>();
  // This return has to stay behind the hooks, which React needs in the same order on every render.
  // Below it `scope` is known to exist.
  if (!scope) return null;
  // An empty or unknown id counts as no team, which for `''` leaves just the task centre.
  const hasTeam = expertTeams.some(({ id }) => id === teamId);
  const boxes: { box: Box; label: string; isOffered: boolean }[] = [
    { box: 'knowledge', label: '企业资料', isOffered: hasTeam },
    { box: 'film', label: '影视库', isOffered: teamId === 'film' },
    { box: 'tasks', label: '任务中心', isOffered: true },
  ];
  // Derived from what is offered now, not from `opened` alone: if `film` was opened and the team
  // changes to another one, the box closes without a reset of the state.
  const open = boxes.find(({ box, isOffered }) => isOffered && box === opened)?.box;

  function manageMembers(): void {
    // Session and team travel as router state, so they don't show in the address.
    const state = { sourceSession: sessionId, manageTeams: true, teamId };
    void navigate('/apps?tab=experts', { state });
  }

  // A click on the pressed button closes its box. The `key` on `ProjectSearchBox` joins scope,
  // session and team, so a change in any of them mounts a new box; without it the old search would
  // go on with its first scope and team.
  return (
    <div className="grid gap-2">
      <div className="flex flex-wrap gap-2">
        {hasTeam && (
          <Button size="xs" variant="outline" onClick={manageMembers}>
            管理成员
          </Button>
        )}
        {boxes
          .filter(({ isOffered }) => isOffered)
          .map(({ box, label }) => (
            <Button
              key={box}
              size="xs"
              variant="outline"
              aria-pressed={box === open}
              className="aria-pressed:bg-background-tertiary"
              onClick={() => setOpened(box === open ? undefined : box)}
            >
              {label}
            </Button>
          ))}
      </div>
      <p className="text-xs text-pretty text-text-tertiary">
        本机执行，请保持 Orvane 开启。模型和生图按用量计费。
      </p>
      {open && (
        <div className="rounded-lg border bg-background-primary p-3">
          {open === 'knowledge' && (
            <ProjectSearchBox
              key={JSON.stringify([scope.scope, sessionId, teamId])}
              scope={scope}
              teamId={teamId}
              quote={quote}
            />
          )}
          {open === 'tasks' && (
            <div className="flex flex-wrap gap-2 [&>div]:contents">
              <Button size="sm" variant="outline" onClick={() => void navigate('/schedules')}>
                定时计划
              </Button>
              <TaskCenterButtons history quote={quote} />
            </div>
          )}
          {open === 'film' && <FilmLibrary role={WHOLE_CREW} />}
        </div>
      )}
    </div>
  );
}
