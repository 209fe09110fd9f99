/*
 * Shows the application's switches and a row that leads to the system's notification settings. A
 * click goes through `change` to `changeAppSwitch`, which writes to the core and calls `show` for
 * each switch that was really changed, so the card never runs ahead of the core. What `show`
 * records lies over the `stored` prop and is dropped as soon as the parent hands in another
 * object. A refused or failed write ends as a rejected promise, which is given to `keep`.
 */
import { Settings } from 'lucide-react';
import { useEffect, useState } from 'react';
import { appEvents, sendAppEvent } from '../../agent/appEvents.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { defineMessages, type MessageDescriptor, useIntl } from '../../shell/i18n.ts';
import { showErrorToast } from '../../shell/toasts/toasts.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { SettingRow, SettingsCard, SwitchRow } from '../../shell/ui/SettingRow.tsx';
import { useAppSaving } from '../useAppSetting.ts';
import { type AppSwitch, type AppSwitches, changeAppSwitch } from './appSwitches.ts';
import { NotificationGuide } from './NotificationGuide.tsx';

/**
 * `notSaved` has the same id as `saveFailedMsg` in the configuration editor, so both must keep the
 * same text and the same `{name}` placeholder.
 */
const messages = defineMessages({
  title: { id: 'settings.appearance.title', defaultMessage: 'Appearance' },
  description: {
    id: 'settings.appearance.description',
    defaultMessage: 'Configure how Orvane appears on your system',
  },
  notifications: { id: 'settings.notifications.title', defaultMessage: 'Notifications' },
  notificationsHint: {
    id: 'settings.notifications.description',
    defaultMessage: 'Notifications are managed by your OS - {link}',
  },
  openSettings: { id: 'settings.notifications.openSettings', defaultMessage: 'Open Settings' },
  notOpened: {
    id: 'settings.notifications.notOpened',
    defaultMessage:
      "Could not open your system's notification settings. Please open them yourself.",
  },
  task: {
    id: 'settings.notifications.task.title',
    defaultMessage: 'Task completion notifications',
  },
  taskHint: {
    id: 'settings.notifications.task.description',
    defaultMessage: 'Notify when Nimbrel finishes a task while the window is in the background',
  },
  menuBar: { id: 'settings.menuBarIcon.title', defaultMessage: 'Menu bar icon' },
  menuBarHint: {
    id: 'settings.menuBarIcon.description',
    defaultMessage: 'Show Orvane in the menu bar',
  },
  dock: { id: 'settings.dockIcon.title', defaultMessage: 'Dock icon' },
  dockHint: { id: 'settings.dockIcon.description', defaultMessage: 'Show Orvane in the dock' },
  wakelock: { id: 'settings.preventSleep.title', defaultMessage: 'Prevent Sleep' },
  wakelockHint: {
    id: 'settings.preventSleep.description',
    defaultMessage:
      'Keep your computer awake while Orvane is running a task (screen can still lock)',
  },
  pricing: { id: 'settings.costTracking.title', defaultMessage: 'Cost Tracking' },
  pricingHint: {
    id: 'settings.costTracking.description',
    defaultMessage: 'Show model pricing and usage costs',
  },
  notSaved: { id: 'configSettings.saveFailedMsg', defaultMessage: 'Failed to save "{name}"' },
});

/**
 * The order here is the order on the card. A new `AppSwitch` gets no row until it is added here,
 * as the type does not demand that the list be complete.
 */
const rows: readonly [AppSwitch, label: MessageDescriptor, hint: MessageDescriptor][] = [
  ['taskNotifications', messages.task, messages.taskHint],
  ['menuBarIcon', messages.menuBar, messages.menuBarHint],
  ['dockIcon', messages.dock, messages.dockHint],
  ['wakelock', messages.wakelock, messages.wakelockHint],
  ['pricing', messages.pricing, messages.pricingHint],
];

/** macOS shows a second icon when the first is hidden and shown again too quickly. */
const DOCK_PAUSE_MS = 1_000;

function NotificationsRow() {
  const { formatMessage } = useIntl();
  const open = async () => {
    // A failure is logged and leaves `isOpen` undefined, so the toast below covers both an error
    // and the answer that nothing was opened.
    const isOpen = await desktopBridge.openNotificationsSettings().catch((error: unknown) => {
      console.error('Failed to open notification settings:', error);
    });
    if (!isOpen) showErrorToast({ msg: formatMessage(messages.notOpened) });
  };
  return (
    <SettingRow
      label={formatMessage(messages.notifications)}
      description={formatMessage(messages.notificationsHint, {
        link: <NotificationGuide key="guide" />,
      })}
      control={
        <Button variant="outline" size="sm" onClick={() => void open()}>
          <Settings className="size-3.5" aria-hidden />
          {formatMessage(messages.openSettings)}
        </Button>
      }
    />
  );
}

/**
 * Takes the switches as they were last read; a switch that is undefined gets no row.
 */
export function AppearanceCard({ stored }: { stored: AppSwitches }) {
  const { formatMessage } = useIntl();
  const keep = useAppSaving();
  // What was switched here holds until the settings are read anew.
  const [changed, setChanged] = useState<{ over: AppSwitches; switches: AppSwitches }>();
  // Compares by identity, not by content: a newly read `stored` wins even if its values are the
  // same as before. It takes `known` as a parameter so that `show` can also apply it to the
  // pending state rather than the rendered one.
  const shown = (known: typeof changed) => (known?.over === stored ? known.switches : stored);
  const switches = shown(changed);
  const [isDockPaused, setDockPaused] = useState(false);
  // Ends the pause one second after it began. The cleanup stops the timer if the card goes away
  // before that.
  useEffect(() => {
    if (!isDockPaused) return;
    const timer = setTimeout(() => setDockPaused(false), DOCK_PAUSE_MS);
    return () => clearTimeout(timer);
  }, [isDockPaused]);

  const show = (name: AppSwitch, isOn: boolean) => {
    // The updater form matters, because one click can call `show` twice before the next render.
    // With the dock icon off, turning the menu bar icon off first records `dockIcon: true` and
    // then `menuBarIcon: false`; building on the rendered `switches` would lose the first of them.
    setChanged((known) => ({ over: stored, switches: { ...shown(known), [name]: isOn } }));
    // Sent only after the core has taken the change, so a listener that reads the setting again
    // finds the new value.
    if (name === 'pricing') sendAppEvent(appEvents.SHOW_PRICING_CHANGED);
  };
  const change = async (name: AppSwitch, label: string, isOn: boolean) => {
    // Set before the write, so the switch is already disabled while the core is still working on
    // the first click.
    if (name === 'dockIcon') setDockPaused(true);
    const isTaken = await changeAppSwitch(switches, name, isOn, show);
    // Turns the answer `false` into a rejection, so `keep` gets a refusal in the same way as a
    // write that threw. The label is passed in already translated, for the message.
    if (!isTaken) throw new Error(formatMessage(messages.notSaved, { name: label }));
  };

  // The rows test against undefined and not for truth, since a switch that is off must still be
  // shown.
  return (
    <SettingsCard
      title={formatMessage(messages.title)}
      description={formatMessage(messages.description)}
    >
      <NotificationsRow />
      {rows.map(
        ([name, label, hint]) =>
          switches[name] !== undefined && (
            <SwitchRow
              key={name}
              label={formatMessage(label)}
              description={formatMessage(hint)}
              checked={switches[name]}
              disabled={name === 'dockIcon' && isDockPaused}
              onChange={(isOn) => void keep(change(name, formatMessage(label), isOn))}
            />
          ),
      )}
    </SettingsCard>
  );
}
