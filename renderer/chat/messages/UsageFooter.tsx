/*
 * Renders the usage line under an answer and the tooltip behind it. Raw figures first pass through
 * one reader that turns whatever is not a finite number into undefined, so later code tests for
 * undefined and a zero still counts as a figure. The visible items are chosen by provider: cloud
 * answers show estimated points, others show speed, cost and total tokens. Without a visible item
 * the component returns null before it builds the tooltip. Otherwise the tooltip draws on the same
 * figures and drops rows and blocks that have nothing to say.
 */
import { Gauge } from 'lucide-react';
import { Fragment, type ReactNode } from 'react';
import type { MessageUsage } from '../../agent/records/sessions.ts';
import { classes } from '../../shell/classes.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { Tooltip, TooltipContent, TooltipTrigger } from '../../shell/ui/Tooltip.tsx';
import {
  formatDurationMs,
  formatPointsFromCost,
  formatRate,
  formatTokenCount,
  formatUsd,
  tokensPerSecond,
} from '../../shell/texts/usageFormats.ts';
import { isCloudProvider } from '../../../shared/cloudModels.ts';

const messageUsageStatsMessages = defineMessages({
  tokensPerSecondUnit: { id: 'messageUsageStats.tokensPerSecondUnit', defaultMessage: 'tok/s' },
  tokenUnit: { id: 'messageUsageStats.tokenUnit', defaultMessage: 'tok' },
  input: { id: 'messageUsageStats.input', defaultMessage: 'Input' },
  cacheRead: { id: 'messageUsageStats.cacheRead', defaultMessage: 'cache read' },
  cacheWrite: { id: 'messageUsageStats.cacheWrite', defaultMessage: 'cache write' },
  cacheHitRate: { id: 'messageUsageStats.cacheHitRate', defaultMessage: '({percent}% of input)' },
  output: { id: 'messageUsageStats.output', defaultMessage: 'Output' },
  total: { id: 'messageUsageStats.total', defaultMessage: 'Total' },
  firstToken: { id: 'messageUsageStats.firstToken', defaultMessage: 'First token' },
  totalTime: { id: 'messageUsageStats.totalTime', defaultMessage: 'Total time' },
  speed: { id: 'messageUsageStats.speed', defaultMessage: 'Speed' },
  cost: { id: 'messageUsageStats.cost', defaultMessage: 'Cost' },
  estimated: { id: 'messageUsageStats.estimated', defaultMessage: '(estimated)' },
  reported: { id: 'messageUsageStats.reported', defaultMessage: '(reported)' },
  compaction: { id: 'messageUsageStats.compaction', defaultMessage: 'Compaction' },
});
const texts = messageUsageStatsMessages;

/**
 * null, undefined, NaN and Infinity all become undefined, while 0 passes through as 0.
 */
const finite = (value: number | null | undefined): number | undefined =>
  typeof value === 'number' && Number.isFinite(value) ? value : undefined;

/** The figures of an answer that count. */
function readUsage(usage: MessageUsage | undefined) {
  // Output and elapsed time are read ahead of the object because the speed is worked out from both
  // cleaned values.
  const output = finite(usage?.outputTokens);
  const elapsed = finite(usage?.elapsedMs);
  return {
    input: finite(usage?.inputTokens),
    output,
    total: finite(usage?.totalTokens),
    cacheRead: finite(usage?.cacheReadTokens),
    cacheWrite: finite(usage?.cacheWriteTokens),
    cost: finite(usage?.cost),
    elapsed,
    firstToken: finite(usage?.timeToFirstTokenMs),
    speed: tokensPerSecond(output, elapsed),
  };
}

interface UsageTooltipRowProps {
  label: string;
  value: string;
  /** The row belongs to the one above it. */
  sub?: boolean;
}

/**
 * Equal-width digits keep the values of neighbouring rows aligned at the right edge.
 */
export function UsageTooltipRow({ label, value, sub = false }: UsageTooltipRowProps) {
  return (
    <div className={classes('flex justify-between gap-6', sub && 'pl-3 opacity-75')}>
      <span>{label}</span>
      <span className="tabular-nums">{value}</span>
    </div>
  );
}

interface UsageFooterProps {
  usage?: MessageUsage | undefined;
  /**
   * These lines get a block of their own in the tooltip, and they keep the footer visible as a
   * bare icon when there is no other item.
   */
  operationLogs?: readonly string[] | undefined;
  provider?: string | undefined;
}

export function UsageFooter({ usage, operationLogs = [], provider }: UsageFooterProps) {
  const { formatMessage } = useIntl();
  const figures = readUsage(usage);
  const { input, output, total, cacheRead, cacheWrite, cost, elapsed, firstToken, speed } = figures;
  const isCloud = isCloudProvider(provider ?? '');
  // Becomes false when the speed is null, which the item check and the row helper below both treat
  // as absent.
  const speedText =
    speed !== null && `${formatRate(speed)} ${formatMessage(texts.tokensPerSecondUnit)}`;

  const items: ReactNode[] = [];
  if (isCloud) {
    // A cloud answer shows only its points here; its tokens, times and speed appear in the tooltip
    // alone.
    if (cost !== undefined) items.push(`预估消耗 ≈${formatPointsFromCost(cost)}`);
  } else {
    if (speedText) {
      items.push(
        <span className="inline-flex items-center gap-1">
          <Gauge aria-hidden className="size-3" />
          {speedText}
        </span>,
      );
    }
    if (cost !== undefined) {
      // The tilde marks an estimated cost; a cost from any other source is shown without it.
      items.push(`${usage?.costSource === 'estimated' ? '~' : ''}${formatUsd(cost)}`);
    }
    if (total !== undefined) {
      items.push(`${formatTokenCount(total)} ${formatMessage(texts.tokenUnit)}`);
    }
  }
  // With no figure to show, the log lines still need something to hover over, so the icon stands
  // in and screen readers get the joined lines.
  if (items.length === 0 && operationLogs.length > 0) {
    items.push(
      <>
        <Gauge aria-hidden className="size-3" />
        <span className="sr-only">{operationLogs.join(', ')}</span>
      </>,
    );
  }
  // Has to follow the log fallback above, or an answer with nothing but logs would lose its
  // footer. A compaction flag alone does not keep the footer, nor do the tokens of a cloud answer
  // without a cost.
  if (items.length === 0) return null;

  // A falsy value is returned as it is and filtered out below. The label doubles as the React key,
  // so labels must differ within a block.
  const row = (label: string, value: string | false | undefined, sub = false) =>
    value && <UsageTooltipRow key={label} label={label} value={value} sub={sub} />;
  // The comparison with undefined, rather than a truth test, lets a count of 0 reach the
  // formatter.
  const tokens = (count: number | undefined) => count !== undefined && formatTokenCount(count);
  const time = (duration: number | undefined) =>
    duration !== undefined && formatDurationMs(duration);
  // With 800 input tokens and 600 read from the cache this gives 75. An input of 0 short-circuits
  // to 0, which avoids the division but is still a number, so the row below tests input once more
  // before it prints a percentage.
  const hitRate = input && cacheRead !== undefined && Math.round((cacheRead / input) * 100);
  // A source that is neither of these two yields no words, and trimEnd then removes the space left
  // behind the amount.
  const costSource =
    usage?.costSource === 'provider_reported'
      ? formatMessage(texts.reported)
      : usage?.costSource === 'estimated'
        ? formatMessage(texts.estimated)
        : '';
  // Each inner array is one block of the tooltip: tokens, times, cost, the compaction mark and the
  // logs. Missing rows arrive as falsy values and are removed at the end, so a block without
  // figures becomes an empty array.
  const sections: ReactNode[][] = [
    [
      row(formatMessage(texts.input), tokens(input)),
      row(
        formatMessage(texts.cacheRead),
        cacheRead !== undefined &&
          [
            formatTokenCount(cacheRead),
            typeof hitRate === 'number' && input
              ? formatMessage(texts.cacheHitRate, { percent: hitRate })
              : '',
          ]
            .join(' ')
            .trimEnd(),
        true,
      ),
      row(formatMessage(texts.cacheWrite), tokens(cacheWrite), true),
      row(formatMessage(texts.output), tokens(output)),
      row(formatMessage(texts.total), tokens(total)),
    ],
    [
      row(formatMessage(texts.firstToken), time(firstToken)),
      row(formatMessage(texts.totalTime), time(elapsed)),
      row(formatMessage(texts.speed), speedText),
    ],
    [
      cost !== undefined &&
        (isCloud
          ? row('预估积分', formatPointsFromCost(cost))
          : row(formatMessage(texts.cost), `${formatUsd(cost)} ${costSource}`.trimEnd())),
    ],
    [
      usage?.isCompaction && (
        <div className="text-amber-400 dark:text-amber-800">{formatMessage(texts.compaction)}</div>
      ),
    ],
    operationLogs.map((line, index) => (
      <div key={index} className="font-mono break-all">
        {line}
      </div>
    )),
  ].map((rows) => rows.filter(Boolean));

  // Empty blocks are skipped here, so the dividing lines never frame a blank one. The dots between
  // the items are hidden from screen readers.
  return (
    <Tooltip>
      <TooltipTrigger
        className={classes(
          'inline-flex items-center gap-1 rounded-sm tabular-nums',
          isCloud ? 'text-sm' : 'font-mono text-xs',
        )}
      >
        {items.map((item, index) => (
          <Fragment key={index}>
            {index > 0 && <span aria-hidden>·</span>}
            {item}
          </Fragment>
        ))}
      </TooltipTrigger>
      <TooltipContent align="end" className="min-w-44">
        <div className="divide-y divide-text-inverse/20 *:py-1">
          {sections
            .filter((rows) => rows.length > 0)
            .map((rows, index) => (
              <div key={index}>{rows}</div>
            ))}
        </div>
      </TooltipContent>
    </Tooltip>
  );
}
