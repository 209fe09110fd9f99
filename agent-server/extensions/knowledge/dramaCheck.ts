/*
 * Checks a planned cut, shot by shot in the given order, and returns its total length with a list
 * of problems in words. What earlier shots of a scene said about people and things is carried
 * along, and each shot is compared with it before adding its own state. Subtitles are measured
 * against their shot and the line before them. Faults are collected, not thrown, so one call
 * reports them together; the total length is judged last and names no shot.
 */
import { z } from 'zod';

const MOST_CHARACTERS_A_SECOND = 8;
const SHORTEST_SUBTITLE_SECONDS = 1;
/** A tenth more or less than planned is left to the cut. */
const TOLERANCE = 0.1;

const subtitle = z.object({
  text: z.string().trim().min(1).max(200),
  from: z.number().min(0).describe('Seconds into the shot'),
  to: z.number().min(0),
});

const shot = z.object({
  number: z.string().trim().min(1).max(40).describe('Such as 3-07'),
  scene: z.string().trim().max(80).optional().describe('Place and time'),
  seconds: z.number().positive().max(3_600),
  state: z
    .record(z.string(), z.string())
    .optional()
    .describe('What the next shot must keep, such as {"知夏的外套": "灰色，左袖湿"}'),
  changes: z
    .array(z.string())
    .optional()
    .describe('Names in `state` that the story has changed before this shot'),
  subtitles: z.array(subtitle).max(50).optional(),
});

export const dramaCheckInput = z.object({
  shots: z.array(shot).min(1).max(500),
  planned_seconds: z.number().positive().optional(),
});

type Shot = z.infer<typeof shot>;
type Subtitle = z.infer<typeof subtitle>;

/**
 * One decimal is kept for the messages: 14 characters in 1.2 seconds are 11.67 a second, told as
 * 11.7. The limits for subtitles are compared with unrounded values.
 */
const round = (seconds: number) => Number(seconds.toFixed(1));
/** Punctuation takes no time to read. */
const lengthOf = (text: string) => text.match(/[\p{L}\p{N}]/gu)?.length ?? 0;

function checkSubtitle({ text, from, to }: Subtitle, before: Subtitle | undefined, shot: Shot) {
  const name = `字幕“${text}”`;
  const seconds = to - from;
  // Returns at once, since dividing by zero or a negative duration would make the pace below
  // meaningless.
  if (seconds <= 0) return [`${name}的结束时间不晚于开始时间`];
  const faults: string[] = [];
  const pace = lengthOf(text) / seconds;
  if (to > shot.seconds) faults.push(`${name}超出镜头 ${round(to - shot.seconds)} 秒`);
  // A line may start at the very moment the one before it ends. Only direct neighbours in the list
  // are compared.
  if (before && from < before.to) faults.push(`${name}与上一条字幕重叠`);
  if (seconds < SHORTEST_SUBTITLE_SECONDS) faults.push(`${name}只停留 ${round(seconds)} 秒`);
  if (pace > MOST_CHARACTERS_A_SECOND) faults.push(`${name}每秒 ${round(pace)} 字，来不及读`);
  return faults;
}

function checkContinuity(shot: Shot, known: ReadonlyMap<string, { value: string; in: string }>) {
  return Object.entries(shot.state ?? {}).flatMap(([name, value]) => {
    const last = known.get(name);
    // A name that is new to the scene, unchanged, or listed in `changes` is no fault.
    if (!last || last.value === value || shot.changes?.includes(name)) return [];
    return [`${name}在 ${last.in} 是“${last.value}”，这里是“${value}”`];
  });
}

/** Compares the shots of a cut with each other: what goes on, how long it takes, what can be read. */
export function checkDrama({ shots, planned_seconds: planned }: z.infer<typeof dramaCheckInput>) {
  const problems: { shot?: string; problem: string }[] = [];
  const numbers = new Set<string>();
  let known = new Map<string, { value: string; in: string }>();
  let scene: string | undefined;
  for (const shot of shots) {
    // In another scene people wear something else.
    if (shot.scene !== scene) known = new Map();
    // Shots without a scene that follow each other count as one scene. Shot numbers, in contrast,
    // must be unique across the whole cut.
    scene = shot.scene;
    const faults = numbers.has(shot.number) ? ['镜号重复'] : [];
    faults.push(...checkContinuity(shot, known));
    shot.subtitles?.forEach((line, index) =>
      faults.push(...checkSubtitle(line, shot.subtitles?.[index - 1], shot)),
    );
    problems.push(...faults.map((problem) => ({ shot: shot.number, problem })));
    numbers.add(shot.number);
    // The new value is stored even if it was a fault, so one slip is not reported again by later
    // shots that agree with it. A name that a shot leaves out keeps its last value.
    for (const [name, value] of Object.entries(shot.state ?? {})) {
      known.set(name, { value, in: shot.number });
    }
  }
  const seconds = round(shots.reduce((sum, shot) => sum + shot.seconds, 0));
  // With 10 seconds planned, 11 still pass and 14 are reported as 4 too long.
  if (planned && Math.abs(seconds - planned) > planned * TOLERANCE) {
    const [word, difference] =
      seconds > planned ? ['长', seconds - planned] : ['短', planned - seconds];
    problems.push({ problem: `总时长 ${seconds} 秒，比计划${word} ${round(difference)} 秒` });
  }
  return { seconds, problems };
}
