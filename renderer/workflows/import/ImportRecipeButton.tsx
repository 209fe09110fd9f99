/*
 * Draws the button that starts an import; it holds no state and leaves to its parent what a click
 * opens.
 */
import { Download } from 'lucide-react';
import { useIntl } from '../../shell/i18n.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { importMessages as texts } from './importMessages.ts';

export function ImportRecipeButton({ onClick }: { onClick: () => void }) {
  const { formatMessage } = useIntl();
  return (
    <Button size="sm" variant="outline" onClick={onClick}>
      <Download aria-hidden />
      {formatMessage(texts.importRecipeButton)}
    </Button>
  );
}
