import type { ReactNode } from 'react';

/** The cards of the apps. */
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
  /** A few words under the title. */
  note?: ReactNode;
  description?: string | null | undefined;
  /** Stands above everything else. */
  warning?: ReactNode;
  /** The buttons. */
  children: ReactNode;
}

export function AppCard({ mark, title, note, description, warning, children }: AppCardProps) {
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
      <div className="mt-auto flex items-center gap-1">{children}</div>
    </li>
  );
}
