import { ArrowRight } from 'lucide-react';
import type { ReactNode } from 'react';
import { Button, type ButtonProps } from '../../shell/ui/Button.tsx';

export function DiscoverGrid({ children }: { children: ReactNode }) {
  return (
    <ul className="grid grid-cols-[repeat(auto-fill,minmax(min(285px,100%),1fr))] gap-3">
      {children}
    </ul>
  );
}

interface AppCardProps {
  mark: ReactNode;
  title: string;
  note?: ReactNode;
  description?: string | null | undefined;
  /** Stands above everything else. */
  warning?: ReactNode;
  /** The button that people come for. */
  action: ReactNode;
  /** What else can be done or is to be known, on the other side. */
  children?: ReactNode;
}

export function AppCard(props: AppCardProps) {
  const { mark, title, note, description, warning, action, children } = props;
  return (
    <li className="flex flex-col gap-3 rounded-lg border px-4 py-3.5 text-sm">
      {warning}
      <div className="flex items-center gap-3">
        {mark}
        <div className="grid min-w-0 justify-items-start gap-0.5">
          <h3 className="w-full truncate text-md font-semibold" title={title}>
            {title}
          </h3>
          {note}
        </div>
      </div>
      {description && (
        <p
          className="line-clamp-3 text-pretty wrap-anywhere text-text-secondary"
          title={description}
        >
          {description}
        </p>
      )}
      <div className="mt-auto flex items-center justify-end gap-2">
        <div className="mr-auto flex items-center gap-1">{children}</div>
        {action}
      </div>
    </li>
  );
}

/** Leads to an app with a screen of its own. */
export const OpenAppButton = ({ title, ...rest }: ButtonProps) => (
  <Button size="sm" variant="outline" aria-label={`打开${title}`} {...rest}>
    打开应用
    <ArrowRight aria-hidden />
  </Button>
);
