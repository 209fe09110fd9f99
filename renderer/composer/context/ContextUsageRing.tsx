/*
 * Draws a small ring for the used share of the context window, with the exact numbers in its
 * tooltip and accessible label. Counts are checked first, so an unusable limit gives an empty ring
 * and a label that calls the window unknown. With a handler for opening, the ring acts as a
 * button; without one it is an image that can still be focused.
 */
import { classes } from '../../shell/classes.ts';
import { Tooltip, TooltipContent, TooltipTrigger } from '../../shell/ui/Tooltip.tsx';
import { useCloudContextLimit } from './cloudContextLimit.ts';

/**
 * The keys are also the allowed values of the source prop, so a new source needs its wording here.
 */
const sources = {
  estimate: '可见文字估算',
  last: '上一轮实测',
  session: '当前会话',
} as const;

/**
 * Lets through positive safe integers only. Undefined, NaN, fractions and 0 all fail, so a limit
 * that passes can be divided by.
 */
const isCount = (value: number | undefined): value is number =>
  Number.isSafeInteger(value) && Number(value) > 0;

// Made once: it can take longer than drawing everything else of the composer.
const whole = new Intl.NumberFormat('zh-CN', { maximumFractionDigits: 0 });
const tenths = new Intl.NumberFormat('zh-CN', { maximumFractionDigits: 1 });

/**
 * A share that would round to zero is told apart from none: 50 of 200,000 is 0.025% and reads as
 * <0.1%, while 25,000 reads as 12.5%. An unknown share adds nothing to the label.
 */
function describePercent(percent: number | undefined): string {
  if (percent === undefined) return '';
  return percent > 0 && percent < 0.1 ? ' · <0.1%' : ` · ${tenths.format(percent)}%`;
}

interface ContextUsageRingProps {
  totalTokens: number;
  tokenLimit?: number | undefined;
  /** The model's id when the maker's cloud answers: its window is the account's choice. */
  cloudModel?: string | undefined;
  source?: keyof typeof sources;
  onOpen?: (() => void) | undefined;
}

export function ContextUsageRing({
  totalTokens,
  tokenLimit,
  cloudModel,
  source = 'session',
  onOpen,
}: ContextUsageRingProps) {
  // The account's window wins over the limit passed in, which is used only when the hook gives
  // null or undefined.
  const limit = useCloudContextLimit(cloudModel) ?? tokenLimit;
  const tokens = isCount(totalTokens) ? totalTokens : 0;
  // Stays undefined without a usable limit, so that unknown is not described as 0%. It is not
  // capped here: the label may say 105% while the ring stops at 100.
  const percent = isCount(limit) ? (tokens / limit) * 100 : undefined;
  const window = isCount(limit) ? whole.format(limit) : '窗口未知';
  const label = `上下文用量（${sources[source]}） ${whole.format(tokens)} / ${window} tokens${describePercent(percent)}`;
  const look = classes(
    'grid size-7 shrink-0 place-items-center rounded-md',
    onOpen && 'hover:bg-background-tertiary',
  );
  return (
    <Tooltip>
      <TooltipTrigger
        aria-label={onOpen ? `${label}，查看上下文详情` : label}
        className={look}
        onClick={onOpen && (() => onOpen())}
        // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex, jsx-a11y/prefer-tag-over-role -- its label can be reached by keyboard
        {...(!onOpen && { render: <span role="img" tabIndex={0} /> })}
      >
        <Ring percent={Math.min(100, percent ?? 0)} />
      </TooltipTrigger>
      <TooltipContent className="tabular-nums">{label}</TooltipContent>
    </Tooltip>
  );
}

function Ring({ percent }: { percent: number }) {
  // The higher threshold is tested first: 92 is red, 75 to just under 90 amber, anything lower
  // green.
  const colour = percent >= 90 ? '#ef4444' : percent >= 75 ? '#d97706' : '#22a879';
  // Shared by the track and the arc so that they lie exactly on each other. The arc's path length
  // is set to 100, so the dash is the percentage itself: 40 draws 40 of 100 units.
  const circle = { cx: 8, cy: 8, r: 6.5, fill: 'none', strokeWidth: 2 };
  return (
    <svg viewBox="0 0 16 16" aria-hidden className="size-4 -rotate-90">
      <circle {...circle} className="stroke-border-secondary" />
      {percent > 0 && (
        <circle
          {...circle}
          stroke={colour}
          strokeLinecap="round"
          pathLength={100}
          strokeDasharray={`${percent} 100`}
        />
      )}
    </svg>
  );
}
