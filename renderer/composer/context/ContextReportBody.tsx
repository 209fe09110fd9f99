/*
 * Renders a context report as a headline, a stacked bar and a list that opens step by step. The
 * segments are grouped by category once, and bar and list both draw from those groups, so their
 * order and colours agree. In the list a category opens to its segments, and a segment to its
 * parts or a preview of its text, all built from the same row. A provider that manages its own
 * context gets one sentence in place of all this.
 */
import { ChevronRight } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { providerName } from '../../agent/providers/providerNames.ts';
import type { ContextReport, ContextSegment } from '../../agent/records/sessions.ts';
import { classes } from '../../shell/classes.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { Tooltip, TooltipContent, TooltipTrigger } from '../../shell/ui/Tooltip.tsx';
import { formatPercentOf, formatTokenCount } from '../../shell/texts/usageFormats.ts';

const contextXrayMessages = defineMessages({
  usage: {
    id: 'contextXray.usage',
    defaultMessage: 'of {limit} tokens · {percent} of the context window',
  },
  tokenizerNote: {
    id: 'contextXray.tokenizerNote',
    defaultMessage: 'Token counts are estimated with the o200k tokenizer.',
  },
  providerManagesContext: {
    id: 'contextXray.providerManagesContext',
    defaultMessage:
      '{provider} keeps its own conversation history and only receives the latest prompt from nimbrel, so there is no request to break down.',
  },
  autoCompactionPending: {
    id: 'contextXray.autoCompactionPending',
    defaultMessage:
      'Past the auto-compaction threshold: the conversation is compacted before the next request is sent.',
  },
  free: { id: 'contextXray.free', defaultMessage: 'Free' },
});

type Category = ContextSegment['category'];

/**
 * Typed by category, like the colours below: a new category in the report needs an entry in both,
 * since bar and list look them up without a fallback.
 */
const categoryMessages = defineMessages<Category>({
  system_prompt: { id: 'contextXray.category.systemPrompt', defaultMessage: 'System prompt' },
  extension_instructions: {
    id: 'contextXray.category.extensionInstructions',
    defaultMessage: 'Extension instructions',
  },
  additional_instructions: {
    id: 'contextXray.category.additionalInstructions',
    defaultMessage: 'Instructions & hints',
  },
  turn_context: { id: 'contextXray.category.turnContext', defaultMessage: 'Turn context' },
  tool_definitions: {
    id: 'contextXray.category.toolDefinitions',
    defaultMessage: 'Tool definitions',
  },
  compaction_summary: {
    id: 'contextXray.category.compactionSummary',
    defaultMessage: 'Compaction summary',
  },
  messages: { id: 'contextXray.category.messages', defaultMessage: 'Conversation' },
});

/**
 * The class names are written out in full because Tailwind finds them by scanning the source text;
 * a name put together at run time would get no style.
 */
const contextCategoryColors: Readonly<Record<Category, string>> = {
  system_prompt: 'bg-[#eda100] dark:bg-[#c98500]',
  extension_instructions: 'bg-[#008300]',
  additional_instructions: 'bg-[#4a3aa7] dark:bg-[#9085e9]',
  turn_context: 'bg-[#e34948] dark:bg-[#e66767]',
  tool_definitions: 'bg-[#1baf7a] dark:bg-[#199e70]',
  compaction_summary: 'bg-[#b5359b] dark:bg-[#d76bc4]',
  messages: 'bg-[#2a78d6] dark:bg-[#3987e5]',
};

/**
 * One category with its segments; the count is the sum over exactly these segments.
 */
interface CategoryUsage {
  readonly category: Category;
  readonly tokenCount: number;
  readonly segments: readonly ContextSegment[];
}

/** Keeps the order in which the categories first occur. */
function groupByCategory(segments: readonly ContextSegment[]): CategoryUsage[] {
  // A Map keeps its keys in the order of insertion. Segments of messages 10, system_prompt 5 and
  // messages 20 become messages 30, then system_prompt 5. A category without segments gets no
  // group, so each group has at least one member.
  const groups = Map.groupBy(segments, ({ category }) => category);
  return Array.from(groups, ([category, members]) => ({
    category,
    segments: members,
    tokenCount: members.reduce((sum, { tokenCount }) => sum + tokenCount, 0),
  }));
}

/**
 * For widths in CSS, hence the cap: 50 of 200 gives 25, and 300 of 200 gives 100 instead of a bar
 * that runs over. A whole of 0 gives 0 and avoids dividing by it.
 */
const percentOf = (part: number, whole: number): number =>
  whole > 0 ? Math.min(100, (part / whole) * 100) : 0;

/** Where the tokens of a request go, to be opened down to single texts. */
export function ContextReportBody({ report }: { report: ContextReport }) {
  const { formatMessage } = useIntl();
  const { model, totalTokens, segments, providerManagesContext, autoCompactionPending } = report;
  // Comes before the grouping, as there is no request whose segments could be shown.
  if (providerManagesContext) {
    // Without a provider id the model's name fills the place in the sentence.
    const provider = model.provider ? providerName(model.provider) : model.modelName;
    return (
      <p className="text-sm">
        {formatMessage(contextXrayMessages.providerManagesContext, { provider })}
      </p>
    );
  }
  const categories = groupByCategory(segments);
  return (
    <div className="grid gap-3 text-sm tabular-nums">
      <p className="text-text-secondary">
        <span className="mr-1.5 text-2xl font-semibold text-text-primary">
          {formatTokenCount(totalTokens)}
        </span>
        {formatMessage(contextXrayMessages.usage, {
          limit: formatTokenCount(model.contextLimit),
          percent: formatPercentOf(totalTokens, model.contextLimit),
        })}
      </p>
      {autoCompactionPending && (
        <p className="text-text-warning">
          {formatMessage(contextXrayMessages.autoCompactionPending)}
        </p>
      )}
      <ContextUsageBar
        categories={categories}
        totalTokens={totalTokens}
        limit={model.contextLimit}
      />
      <ContextCategoryList
        categories={categories}
        totalTokens={totalTokens}
        limit={model.contextLimit}
      />
      <p className="text-xs text-text-tertiary">
        {formatMessage(contextXrayMessages.tokenizerNote)}
      </p>
    </div>
  );
}

/**
 * What bar and list share. The total is the report's own number, not a sum over the categories, so
 * the two need not be equal.
 */
interface CategoriesProps {
  categories: readonly CategoryUsage[];
  totalTokens: number;
  limit: number;
}

/**
 * Two widths are nested: the filled part is the total's share of the limit, and each slice inside
 * it is a category's share of the total. With a limit of 200,000, a total of 50,000 and a category
 * of 20,000, the fill is 25% of the bar and the slice 40% of the fill, which is 10% of the bar.
 * Minimum widths keep small amounts visible, so very thin slices are not to scale.
 */
function ContextUsageBar({ categories, totalTokens, limit }: CategoriesProps) {
  const { formatMessage } = useIntl();
  return (
    <div className="flex h-3 gap-0.5 overflow-hidden rounded-full">
      {totalTokens > 0 && (
        <div
          className="flex min-w-4 shrink-0 gap-0.5"
          style={{ width: `${percentOf(totalTokens, limit)}%` }}
        >
          {categories
            .filter(({ tokenCount }) => tokenCount > 0)
            .map(({ category, tokenCount }) => {
              const label = formatMessage(categoryMessages[category]);
              // The percentage in words is measured against the limit, unlike the slice's width,
              // so it agrees with the share in the list below: 10% in the example above.
              const usage = `${formatTokenCount(tokenCount)} · ${formatPercentOf(tokenCount, limit)}`;
              return (
                <Tooltip key={category}>
                  <TooltipTrigger
                    aria-label={`${label}: ${usage}`}
                    className={classes(
                      'min-w-px shrink cursor-default',
                      contextCategoryColors[category],
                    )}
                    style={{ width: `${percentOf(tokenCount, totalTokens)}%` }}
                  />
                  <TooltipContent className="text-center">
                    {label}
                    <br />
                    {usage}
                  </TooltipContent>
                </Tooltip>
              );
            })}
        </div>
      )}
      <div className="min-w-0 flex-1 bg-background-tertiary" />
    </div>
  );
}

/**
 * Lists categories with 0 tokens too, which the bar leaves out. The closing row for free room has
 * no children and so can't be opened.
 */
function ContextCategoryList({ categories, totalTokens, limit }: CategoriesProps) {
  const { formatMessage } = useIntl();
  // A total above the limit leaves 0 free: 210,000 of 200,000 would otherwise show as minus
  // 10,000.
  const free = Math.max(0, limit - totalTokens);
  return (
    <div>
      {categories.map((usage) => (
        <Row
          key={usage.category}
          mark={contextCategoryColors[usage.category]}
          label={formatMessage(categoryMessages[usage.category])}
          tokenCount={usage.tokenCount}
          share={formatPercentOf(usage.tokenCount, limit)}
        >
          {usage.segments.map((segment, index) => (
            <ContextSegmentRow key={index} segment={segment} total={usage.tokenCount} />
          ))}
        </Row>
      ))}
      <Row
        mark="border border-border-tertiary"
        label={formatMessage(contextXrayMessages.free)}
        tokenCount={free}
        share={formatPercentOf(free, limit)}
      />
    </div>
  );
}

/**
 * The thin bar measures a segment against its category, not against the whole window: 5,000 of a
 * category's 20,000 gives 25%. Parts take precedence over the segment's own preview, which shows
 * only when there are none. With neither, the row can't be opened.
 */
function ContextSegmentRow({ segment, total }: { segment: ContextSegment; total: number }) {
  // Takes out what needs handling here; the remaining fields go to the row under their own names.
  // A field renamed in the segment type must be renamed in the row's props too.
  const { category, parts, contentPreview, ...row } = segment;
  return (
    <Row {...row} colour={contextCategoryColors[category]} width={percentOf(row.tokenCount, total)}>
      {parts?.length
        ? parts.map((part, index) => (
            <Row key={index} {...part}>
              {part.contentPreview && <Preview text={part.contentPreview} />}
            </Row>
          ))
        : contentPreview && <Preview text={contentPreview} />}
    </Row>
  );
}

/**
 * Shared by categories, segments, parts and the free room. What a caller leaves out is not drawn,
 * so the props decide which kind of row it is.
 */
interface RowProps {
  /** The look of the dot in front. */
  mark?: string;
  label: string;
  source?: string | null | undefined;
  tokenCount: number;
  /**
   * Text that is already formatted, unlike the token count, which the row formats itself.
   */
  share?: string;
  /** A thin bar under the row: its colour, and its width in per cent. */
  colour?: string;
  /**
   * Takes effect only together with a colour; without a width the bar is drawn empty.
   */
  width?: number;
  /** What the row opens to. */
  children?: ReactNode;
}

/**
 * A row with content is a button that opens it; without content the button is disabled. The arrow
 * is then invisible but still takes its space, so the numbers of all rows stay aligned.
 */
function Row({
  mark,
  label,
  source,
  tokenCount,
  share,
  colour,
  width = 0,
  children: content,
}: RowProps) {
  // Each row keeps its own state, so several can be open at once. The content is mounted only
  // while its row is open, so closing a category also forgets which segments in it were open.
  const [isOpen, setOpen] = useState(false);
  // Undefined and an empty preview both mean nothing to open. An empty array would count as
  // content, which is why the segment row checks the length of its parts before mapping them.
  const canOpen = Boolean(content);
  return (
    <div>
      <button
        type="button"
        aria-expanded={canOpen ? isOpen : undefined}
        disabled={!canOpen}
        onClick={() => setOpen(!isOpen)}
        className="flex min-h-8 w-full items-center gap-2 rounded-md px-1.5 text-left not-disabled:hover:bg-background-secondary disabled:cursor-default"
      >
        {mark && <span aria-hidden className={classes('size-2.5 shrink-0 rounded-full', mark)} />}
        <span className="truncate">{label}</span>
        {source && <span className="truncate text-xs text-text-tertiary">{source}</span>}
        <span className="ml-auto shrink-0">{formatTokenCount(tokenCount)}</span>
        {share && <span className="w-11 shrink-0 text-right text-text-tertiary">{share}</span>}
        <ChevronRight
          aria-hidden
          className={classes(
            'size-3.5 shrink-0 text-text-tertiary transition-transform duration-[120ms]',
            isOpen && 'rotate-90',
            !canOpen && 'invisible',
          )}
        />
      </button>
      {colour && (
        <div className="mx-1.5 h-0.5 overflow-hidden rounded-full bg-background-tertiary">
          <div className={classes('h-full', colour)} style={{ width: `${width}%` }} />
        </div>
      )}
      {canOpen && isOpen && <div className="mb-1 pl-4">{content}</div>}
    </div>
  );
}

/**
 * Keeps the line breaks of the text and wraps long lines. The height is limited, so a long text
 * scrolls in its own box and doesn't push the other rows away.
 */
function Preview({ text }: { text: string }) {
  return (
    <pre className="max-h-48 overflow-auto rounded-md bg-background-secondary p-2 font-mono text-xs whitespace-pre-wrap">
      {text}
    </pre>
  );
}
