/*
 * Shows the model's reasoning as a collapsible markdown block, where one stored display setting
 * decides both whether the block appears and whether it starts open.
 */
import { memo } from 'react';
import { useStore } from '../../lib/store.ts';
import { Disclosure, DisclosureBody } from '../../shell/ui/Disclosure.tsx';
import { showThinking } from '../../shell/config/displaySettings.ts';
import { MarkdownContent } from '../markdown/MarkdownContent.tsx';

interface ThinkingSectionProps {
  content: string;
  growing?: boolean;
}

export const ThinkingSection = memo(function ThinkingSection({
  content,
  growing = false,
}: ThinkingSectionProps) {
  const setting = useStore(showThinking);
  // An unset setting hides the section just as 'never' does; of the values that remain, 'always'
  // starts it open and any other starts it folded.
  if (!setting || setting === 'never') return null;
  return (
    <section className="min-w-0 text-sm">
      <Disclosure
        chevron="start"
        defaultOpen={setting === 'always'}
        summary={<span className="text-text-primary">深度思考</span>}
      >
        <DisclosureBody className="max-h-52 overflow-y-auto py-0.5 text-text-secondary">
          <MarkdownContent content={content} growing={growing} className="leading-[22px]" />
        </DisclosureBody>
      </Disclosure>
    </section>
  );
});
