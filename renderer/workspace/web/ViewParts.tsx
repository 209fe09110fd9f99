/** What the browser and the page of a cloud document draw alike. */
import { ArrowLeft, ArrowRight, CircleAlert, RotateCw } from 'lucide-react';
import type { ReactNode, Ref } from 'react';
import { Button } from '../../shell/ui/Button.tsx';
import { EmptyState } from '../../shell/ui/EmptyState.tsx';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import { TabNote } from '../tabs/TabNote.tsx';

export function ViewToolbar({ children }: { children: ReactNode }) {
  return (
    <div className="flex h-11 shrink-0 items-center gap-0.5 border-b px-2 text-sm">{children}</div>
  );
}

interface HistoryButtonsProps {
  page: { back: boolean; forward: boolean } | undefined;
  navigate: (action: 'back' | 'forward') => void;
}

export function HistoryButtons({ page, navigate }: HistoryButtonsProps) {
  return (
    <>
      <IconButton label="后退" disabled={!page?.back} onClick={() => navigate('back')}>
        <ArrowLeft aria-hidden />
      </IconButton>
      <IconButton label="前进" disabled={!page?.forward} onClick={() => navigate('forward')}>
        <ArrowRight aria-hidden />
      </IconButton>
    </>
  );
}

export function ReloadIcon({ isLoading }: { isLoading: boolean | undefined }) {
  return <RotateCw aria-hidden className={isLoading ? 'motion-safe:animate-spin' : ''} />;
}

interface ViewPlaceholderProps {
  ref: Ref<HTMLDivElement>;
  failure: string | undefined;
  retry: () => void;
  retryLabel?: string;
  note: string;
}

/** The native view lies over it; what it says is seen only while that is hidden. */
export function ViewPlaceholder({
  ref,
  failure,
  retry,
  retryLabel = '重试',
  note,
}: ViewPlaceholderProps) {
  const button = (
    <Button size="sm" variant="outline" onClick={retry}>
      {retryLabel}
    </Button>
  );
  return (
    <div ref={ref} data-slot="view-placeholder" className="flex min-h-0 flex-1 overflow-hidden">
      {failure ? (
        <div role="alert" className="m-auto">
          <EmptyState icon={CircleAlert} title={failure} actions={button} />
        </div>
      ) : (
        <TabNote>{note}</TabNote>
      )}
    </div>
  );
}
