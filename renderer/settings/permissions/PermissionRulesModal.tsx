/*
 * Wraps the extension rules in a dialog with a title and a description. It has no open state of
 * its own: the dialog is open for as long as it is mounted, and the parent must unmount it in
 * onClose. The content turns transparent while a nested dialog, such as that of an extension's
 * tools, is open.
 */
import { KeyRound } from 'lucide-react';
import { useIntl } from '../../shell/i18n.ts';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '../../shell/ui/Dialog.tsx';
import { ExtensionRules } from './ExtensionRules.tsx';
import { permissionRulesMessages } from './permissionRules.ts';

export function PermissionRulesModal({ onClose }: { onClose: () => void }) {
  const { formatMessage } = useIntl();
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent className="flex max-h-[min(640px,100vh-2rem)] flex-col sm:max-w-[560px] data-nested-dialog-open:opacity-0">
        <DialogHeader>
          <DialogTitle className="flex items-center gap-2">
            <KeyRound aria-hidden className="size-4" strokeWidth={1.75} />
            {formatMessage(permissionRulesMessages.title)}
          </DialogTitle>
          <DialogDescription>
            {formatMessage(permissionRulesMessages.description)}
          </DialogDescription>
        </DialogHeader>
        <ExtensionRules />
      </DialogContent>
    </Dialog>
  );
}
