import type { ReactNode } from 'react';
import { desktopBridge } from '../../agent/bridge.ts';

export function ExternalLink({ url, children }: { url: string; children: ReactNode }) {
  return (
    <a
      href={url}
      className="text-text-info underline wrap-anywhere"
      onClick={(event) => {
        event.preventDefault();
        void desktopBridge.openExternal(url);
      }}
    >
      {children}
    </a>
  );
}

/** The pieces of a text; those that matched stand at odd places. */
function splitAt(text: string, pattern: RegExp, render: (match: string) => ReactNode) {
  return text
    .split(pattern)
    .map((part, index) => <span key={index}>{index % 2 === 1 ? render(part) : part}</span>);
}

/** Commands between back-ticks as code; line breaks stay. */
export function renderStepWithCode(text: string): ReactNode {
  return (
    <span className="whitespace-pre-line">
      {splitAt(text, /`([^`]+)`/, (code) => (
        <code className="rounded-sm bg-background-secondary px-1 font-mono text-xs break-all">
          {code}
        </code>
      ))}
    </span>
  );
}

export function renderStepWithLinks(text: string): ReactNode {
  return splitAt(text, /(https?:\/\/\S+)/, (url) => <ExternalLink url={url}>{url}</ExternalLink>);
}

/** What the user does outside this program to set a provider up. */
export function SetupSteps({
  steps,
  render,
}: {
  steps: readonly string[];
  render: (step: string) => ReactNode;
}) {
  return (
    <ol className="grid list-decimal gap-2 pl-5 text-sm text-text-secondary">
      {steps.map((step) => (
        <li key={step}>{render(step)}</li>
      ))}
    </ol>
  );
}
