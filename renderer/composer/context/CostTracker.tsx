/*
 * Shows a session's running cost in short form, with tokens and prices in a tooltip. The total
 * comes from the agent, while the split into input and output is worked out here from the model's
 * prices, so the two parts need not add up to it. The composer's version takes the numbers from
 * the session and shows nothing for cloud providers or before provider and model are known.
 */
import { isCloudProvider } from '../../../shared/cloudModels.ts';
import { useSettledSession } from '../../agent/conversation/liveSession.ts';
import { providerName } from '../../agent/providers/providerNames.ts';
import { showPricing } from '../../shell/config/displaySettings.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { useStore } from '../../lib/store.ts';
import { Tooltip, TooltipContent, TooltipTrigger } from '../../shell/ui/Tooltip.tsx';
import { useSessionModel } from '../sending/useSessionModel.ts';
import { useModelInfo } from './modelInfo.ts';

const costTrackerMessages = defineMessages({
  pricingUnavailable: {
    id: 'costTracker.pricingUnavailable',
    defaultMessage: 'Pricing data unavailable for {model}',
  },
  costUnavailable: {
    id: 'costTracker.costUnavailable',
    defaultMessage:
      'Cost data not available for {model} ({inputTokens} input, {outputTokens} output tokens)',
  },
  totalSessionCost: {
    id: 'costTracker.totalSessionCost',
    defaultMessage: 'Total session cost: {cost}',
  },
  inputOutputTooltip: {
    id: 'costTracker.inputOutputTooltip',
    defaultMessage:
      'Input: {inputTokens} tokens ({inputCost}) | Output: {outputTokens} tokens ({outputCost})',
  },
});

/**
 * The whole name has to match, in upper or lower case: Ollama counts as local, ollama-remote does
 * not.
 */
const isLocal = (provider: string) => /^(?:ollama|local|localhost)$/i.test(provider);

interface CostTrackerProps {
  inputTokens?: number | undefined;
  outputTokens?: number | undefined;
  /**
   * Null or undefined means that no cost is known; 0 is a known cost.
   */
  accumulatedCost?: number | null | undefined;
  model?: string | undefined;
  provider?: string | undefined;
}

/** What the session has cost so far, as the agent counts it. */
export function CostTracker({
  inputTokens = 0,
  outputTokens = 0,
  accumulatedCost,
  model,
  provider,
}: CostTrackerProps) {
  const { formatMessage } = useIntl();
  const isShown = useStore(showPricing) !== false;
  const info = useModelInfo(provider, model);
  // Stands after the hooks, because React needs them called in the same order in every render.
  if (!isShown || !provider || !model) return null;
  // Undefined is taken as not answered yet. Null goes further down and is described as having no
  // pricing data.
  if (info === undefined) return <span className="font-mono text-xs text-text-tertiary">...</span>;

  const currency = info?.currency || '$';
  const tokens = {
    inputTokens: inputTokens.toLocaleString(),
    outputTokens: outputTokens.toLocaleString(),
  };
  // Tested by type, so that a session which has cost exactly 0 still counts as having a cost.
  const hasCost = typeof accumulatedCost === 'number';
  const hasPrice = info?.inputTokenCost !== undefined || info?.outputTokenCost !== undefined;
  // Prices are per million tokens: 1,500 tokens at 3 give 0.0045, shown as $0.004500. Six decimals
  // keep such small parts from vanishing, and a missing price counts as 0.
  const costOf = (count: number, price: number | null | undefined) =>
    `${currency}${((count * (price ?? 0)) / 1_000_000).toFixed(6)}`;

  // A local model with neither cost nor price shows its token counts instead of an amount of
  // money.
  if (!hasCost && !hasPrice && isLocal(provider)) {
    return (
      <span className="px-1 font-mono text-xs text-text-tertiary">
        {`${tokens.inputTokens}↑ ${tokens.outputTokens}↓`}
      </span>
    );
  }

  const name = providerName(provider);
  // Picks the tooltip from what is known: no model info, then neither cost nor price, then the
  // split into input and output. The agent's total goes on a line above the split when there is
  // one.
  function describe(): string {
    // Must come first: it also narrows the type, so the prices can be read from info below.
    if (!info) {
      const shown = hasCost ? `${name}/${model}` : model;
      return formatMessage(costTrackerMessages.pricingUnavailable, { model: shown });
    }
    if (!hasCost && !hasPrice) {
      return formatMessage(costTrackerMessages.costUnavailable, { model, ...tokens });
    }
    const details = formatMessage(costTrackerMessages.inputOutputTooltip, {
      ...tokens,
      inputCost: costOf(inputTokens, info.inputTokenCost),
      outputCost: costOf(outputTokens, info.outputTokenCost),
    });
    if (!hasCost) return details;
    // Four decimals here against two in the line itself: a cost of 0.0042 shows there as $0.00 and
    // only here in full.
    const cost = `${currency}${accumulatedCost.toFixed(4)}`;
    return `${formatMessage(costTrackerMessages.totalSessionCost, { cost })}\n${details}`;
  }

  return (
    <Tooltip>
      <TooltipTrigger className="h-7 cursor-default rounded-md px-1 font-mono text-xs text-text-tertiary">
        {`${currency}${(accumulatedCost ?? 0).toFixed(2)}`}
      </TooltipTrigger>
      <TooltipContent className="whitespace-pre-line">{describe()}</TooltipContent>
    </Tooltip>
  );
}

/** The cost beside a composer, where there is room. The maker's cloud is paid with points. */
export function ComposerCost({ sessionId }: { sessionId: string | null }) {
  const tokens = useSettledSession(sessionId ?? '')?.tokenState;
  const { model, provider } = useSessionModel(sessionId);
  if (!provider || !model || isCloudProvider(provider)) return null;
  // Hidden until the surrounding container, not the window, is at least 504 pixels wide.
  return (
    <span className="hidden shrink-0 @[504px]:block">
      <CostTracker
        inputTokens={tokens?.accumulatedInputTokens}
        outputTokens={tokens?.accumulatedOutputTokens}
        accumulatedCost={tokens?.accumulatedCost}
        model={model}
        provider={provider}
      />
    </span>
  );
}
