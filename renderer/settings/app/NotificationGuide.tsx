/*
 * Shows a link that opens a dialog with numbered steps for allowing notifications in the system's
 * own settings. The platform reported by the bridge picks one of two guides of the same shape, a
 * lead sentence and its steps. The dialog only explains; it changes no setting and keeps its open
 * state to itself, so the link can be placed inside a translated sentence, as the appearance card
 * does.
 */
import { Bell } from 'lucide-react';
import { desktopBridge } from '../../agent/bridge.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { Button } from '../../shell/ui/Button.tsx';
import {
  Dialog,
  DialogClose,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  DialogTrigger,
} from '../../shell/ui/Dialog.tsx';

const messages = defineMessages({
  link: { id: 'settings.notifications.configGuide', defaultMessage: 'Configuration guide' },
  title: {
    id: 'settings.notifications.modal.title',
    defaultMessage: 'How to Enable Notifications',
  },
  close: { id: 'settings.close', defaultMessage: 'Close' },
});

/**
 * Every entry except `lead` becomes a numbered step, in the order written here. A further step
 * needs only another entry, but a message of any other kind would turn up in the list, too.
 */
const macGuide = defineMessages({
  lead: {
    id: 'settings.notifications.modal.macInstructions',
    defaultMessage: 'To enable notifications on macOS:',
  },
  step1: { id: 'settings.notifications.modal.macStep1', defaultMessage: 'Open System Preferences' },
  step2: { id: 'settings.notifications.modal.macStep2', defaultMessage: 'Click on Notifications' },
  step3: {
    id: 'settings.notifications.modal.macStep3',
    defaultMessage: 'Find and select Orvane in the application list',
  },
  step4: {
    id: 'settings.notifications.modal.macStep4',
    defaultMessage: 'Enable notifications and adjust settings as desired',
  },
});

/**
 * Must keep a `lead` like the guide for macOS, because the component takes both apart in the same
 * way.
 */
const windowsGuide = defineMessages({
  lead: {
    id: 'settings.notifications.modal.winInstructions',
    defaultMessage: 'To enable notifications on Windows:',
  },
  step1: { id: 'settings.notifications.modal.winStep1', defaultMessage: 'Open Settings' },
  step2: {
    id: 'settings.notifications.modal.winStep2',
    defaultMessage: 'Go to System > Notifications',
  },
  step3: {
    id: 'settings.notifications.modal.winStep3',
    defaultMessage: 'Find and select Orvane in the application list',
  },
  step4: {
    id: 'settings.notifications.modal.winStep4',
    defaultMessage: 'Toggle notifications on and adjust settings as desired',
  },
});

/** A link that opens the steps by which the system allows notifications. */
export function NotificationGuide() {
  const { formatMessage } = useIntl();
  // Takes `lead` out for the dialog's description and leaves the rest as steps. Every platform
  // other than macOS gets the steps for Windows.
  const { lead, ...steps } = desktopBridge.platform === 'darwin' ? macGuide : windowsGuide;
  // `Object.values` keeps the order in which the steps were defined, because their keys are not
  // plain numbers. The message ids serve as React keys, so they must differ within a guide. The
  // corner button is turned off, which leaves the one in the footer to close the dialog.
  return (
    <Dialog>
      <DialogTrigger className="cursor-pointer text-text-info underline underline-offset-2">
        {formatMessage(messages.link)}
      </DialogTrigger>
      <DialogContent showCloseButton={false} className="sm:max-w-[440px]">
        <DialogHeader>
          <DialogTitle className="flex items-center gap-2">
            <Bell className="size-4 text-text-secondary" strokeWidth={1.75} aria-hidden />
            {formatMessage(messages.title)}
          </DialogTitle>
          <DialogDescription>{formatMessage(lead)}</DialogDescription>
        </DialogHeader>
        <ol className="grid list-decimal gap-1.5 pl-5 text-md marker:text-text-secondary">
          {Object.values(steps).map((step) => (
            <li key={step.id}>{formatMessage(step)}</li>
          ))}
        </ol>
        <DialogFooter>
          <DialogClose render={<Button variant="outline" />}>
            {formatMessage(messages.close)}
          </DialogClose>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
