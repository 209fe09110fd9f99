/*
 * Lists a model's health and settings as pairs of term and value. factsOf builds the pairs from
 * whatever is known, and the component draws them in that order as a description list.
 */
import type { ModelHealth } from '../../../shared/cloudCatalogs.ts';
import { type CloudModelSettings, effortLabel } from './cloudModelSettings.ts';
import { describeDay, formatTokens } from './cloudModelTexts.ts';

function describeRunning(activeRequests: number | undefined): string {
  // Undefined, NaN, fractions and negative numbers all count as unknown, while 0 is a real count
  // and gives "0 个".
  const isKnown = Number.isSafeInteger(activeRequests) && Number(activeRequests) >= 0;
  return isKnown ? `${activeRequests} 个` : '暂无实时数据';
}

/**
 * The term of each pair serves as its React key, so no two pairs may share one.
 */
function factsOf(health: ModelHealth | undefined, preference: CloudModelSettings | undefined) {
  const facts = [
    ['近 24 小时成功率', describeDay(health)],
    ['本站当前请求', describeRunning(preference?.activeRequests)],
  ];
  // Without settings only the first two rows remain, the second saying that there is no live data.
  if (!preference) return facts;
  const { effort, context, maxContext } = preference;
  // An empty effort means that the model's default applies.
  facts.push(['思考强度', effort ? effortLabel(effort) : '模型默认']);
  facts.push(['上下文窗口', context > 0 ? formatTokens(context) : '模型默认']);
  // A limit of 0 drops the row, whereas a context of 0 above is shown as the default.
  if (maxContext > 0) facts.push(['本站上下文上限', formatTokens(maxContext)]);
  return facts;
}

interface CloudModelFactsProps {
  health: ModelHealth | undefined;
  preference: CloudModelSettings | undefined;
}

export function CloudModelFacts({ health, preference }: CloudModelFactsProps) {
  return (
    <dl className="grid gap-1 rounded-lg bg-background-secondary px-3 py-2 text-sm">
      {factsOf(health, preference).map(([term, value]) => (
        <div key={term} className="flex min-h-6 justify-between gap-4">
          <dt className="text-text-secondary">{term}</dt>
          <dd className="tabular-nums">{value}</dd>
        </div>
      ))}
    </dl>
  );
}
