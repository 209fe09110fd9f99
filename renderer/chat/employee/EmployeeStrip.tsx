/*
 * Draws a one-line bar for the speaker. It keeps `speaker` for itself and hands the other props on
 * as one object to `employeeStatus`, which decides the status text.
 */
import { AgentAvatar } from '../../team/AgentAvatar.tsx';
import { type EmployeeChat, employeeStatus } from './employeeStatus.ts';

/** Who speaks in this chat, and what they are doing. */
export function EmployeeStrip({ speaker, ...chat }: EmployeeChat & { speaker: string }) {
  return (
    <div className="mx-auto flex h-9 w-full max-w-[808px] shrink-0 items-center gap-2 border-b px-6 text-sm">
      <AgentAvatar name={speaker} />
      <b className="truncate">{speaker}</b>
      <output className="shrink-0 text-text-secondary">本机执行 · {employeeStatus(chat)}</output>
    </div>
  );
}
