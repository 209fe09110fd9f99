import { splitCommand } from '../../shared/slashCommand.ts';
import type { LiveSession } from '../sessions/liveSession.ts';
import { type Message, type MessagePart, textOf } from '../sessions/messages.ts';
import { mustGet } from '../sessions/sessionStore.ts';
import { readUserText } from '../sessions/visibleText.ts';
import { describeSkill } from '../skills/forModel.ts';
import type { Run } from '../turn/run.ts';
import type { TurnServices } from '../turn/services.ts';
import { describeCommands, describeSkills, describeStatus } from './answers.ts';
import { type CommandName, findSkillCommand, type GivenCommand, hasCommands } from './commands.ts';
import { diagnose } from './diagnose.ts';
import { describePrompts, runPrompt } from './prompts.ts';

/** An answer for the user alone, in Markdown, or what the model reads in the command's place. */
export type CommandReply = { answer: string } | { request: MessagePart[] };

export interface Asked {
  services: TurnServices;
  session: LiveSession;
  run: Run;
  /** What follows the command. */
  more: string;
}

/** Null for those that the turn itself carries out. */
const replies: Record<CommandName, ((asked: Asked) => Promise<CommandReply>) | null> = {
  clear: null,
  compact: null,
  status: describeStatus,
  skills: describeSkills,
  prompts: describePrompts,
  prompt: runPrompt,
  doctor: diagnose,
  help: describeCommands,
};

/** The skill that a message names by its command, and what the user wants of it. */
async function replyWithSkill(
  { store, config }: TurnServices,
  session: LiveSession,
  prompt: Message,
): Promise<CommandReply | undefined> {
  const whole = textOf(prompt);
  const { typed } = readUserText(whole);
  if (!splitCommand(typed) || !(await hasCommands(config))) return undefined;
  const found = await findSkillCommand(mustGet(store, session.id).workingDir, typed);
  if (!found) return undefined;
  const task = whole.replace(typed, () => found.more).trim();
  const text = `${await describeSkill(found.skill)}\n\nWork by this skill now. ${task ? `The user’s task:\n\n${task}` : 'The user has not said more.'}`;
  return { request: [{ type: 'text', text }] };
}

/** Undefined for a message that the model answers as it is. */
export function replyToCommand(
  services: TurnServices,
  session: LiveSession,
  run: Run,
  prompt: Message,
  command: GivenCommand | undefined,
): Promise<CommandReply | undefined> {
  if (!command) return replyWithSkill(services, session, prompt);
  const reply = replies[command.name];
  return Promise.resolve(reply?.({ services, session, run, more: command.more }));
}
