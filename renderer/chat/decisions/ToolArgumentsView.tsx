/*
 * Lists the arguments of a tool call, each value passed through `redactToolValue` before it is
 * drawn. Short values are plain text; longer ones become a button that opens and closes, each with
 * a state of its own.
 */
import { useState } from 'react';
import type { JsonObject } from '../../agent/message.ts';
import { redactToolValue } from '../../agent/activity/toolActivity.ts';
import { ExpandChevron } from './ExpandChevron.tsx';

/**
 * Counted in UTF-16 code units: a single line of 60 is shown plainly, one of 61 gets the button.
 */
const SHORT_VALUE = 60;

/** The arguments of a tool call; long values show their first line until they are opened. */
export function ToolArgumentsView({ args }: { args: JsonObject }) {
  return (
    <dl className="grid gap-1 text-sm">
      {Object.entries(args).map(([name, value]) => (
        <ToolArgument key={name} name={name} text={redactToolValue(name, value).trim()} />
      ))}
    </dl>
  );
}

function ToolArgument({ name, text }: { name: string; text: string }) {
  const [isExpanded, setIsExpanded] = useState(false);
  // Judged on the trimmed text, so a line break at the end does not count. 'a\nb' is long in spite
  // of its three characters, because closed it shows only 'a'.
  const isLong = text.length > SHORT_VALUE || text.includes('\n');
  return (
    <div className="flex min-w-0 gap-3">
      <dt className="w-[140px] shrink-0 text-text-secondary">{name}</dt>
      <dd className="min-w-0 flex-1 font-mono text-xs leading-5">
        {isLong ? (
          <button
            type="button"
            aria-expanded={isExpanded}
            aria-label={name}
            className="flex w-full min-w-0 items-start gap-2 rounded-sm text-left"
            onClick={() => setIsExpanded(!isExpanded)}
          >
            <span
              className={
                isExpanded ? 'min-w-0 flex-1 whitespace-pre-wrap' : 'min-w-0 flex-1 truncate'
              }
            >
              {isExpanded ? text : text.split('\n', 1)[0]}
            </span>
            <ExpandChevron size={5} isExpanded={isExpanded} />
          </button>
        ) : (
          text
        )}
      </dd>
    </div>
  );
}
