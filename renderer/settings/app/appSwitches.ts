import { desktopBridge } from '../../agent/bridge.ts';

export type AppSwitch = 'taskNotifications' | 'menuBarIcon' | 'dockIcon' | 'wakelock' | 'pricing';

/** Undefined for what this system does not have. */
export type AppSwitches = Readonly<Record<AppSwitch, boolean | undefined>>;

export async function loadAppSwitches(): Promise<AppSwitches> {
  const isMac = desktopBridge.platform === 'darwin';
  const [taskNotifications, menuBarIcon, dockIcon, wakelock, pricing] = await Promise.all(
    [
      desktopBridge.getSetting('enableNotifications'),
      desktopBridge.getMenuBarIconState(),
      isMac ? desktopBridge.getDockIconState() : Promise.resolve(undefined),
      desktopBridge.getWakelockState(),
      desktopBridge.getSetting('showPricing'),
    ].map((reading) => reading.catch(() => undefined)),
  );
  return { taskNotifications, menuBarIcon, dockIcon, wakelock, pricing };
}

/** Each answers whether the core has taken the change. */
const writers: Record<AppSwitch, (isOn: boolean) => Promise<boolean>> = {
  taskNotifications: (isOn) =>
    desktopBridge.setSetting('enableNotifications', isOn).then(() => true),
  menuBarIcon: (isOn) => desktopBridge.setMenuBarIcon(isOn),
  dockIcon: (isOn) => desktopBridge.setDockIcon(isOn),
  wakelock: (isOn) => desktopBridge.setWakelock(isOn),
  pricing: (isOn) => desktopBridge.setSetting('showPricing', isOn).then(() => true),
};

/** One of the two icons stays, or nothing would lead back to the application. */
const otherIcon: Partial<Record<AppSwitch, AppSwitch>> = {
  menuBarIcon: 'dockIcon',
  dockIcon: 'menuBarIcon',
};

/** Calls `show` for each switch that has changed in the core; answers whether `name` has. */
export async function changeAppSwitch(
  switches: AppSwitches,
  name: AppSwitch,
  isOn: boolean,
  show: (name: AppSwitch, isOn: boolean) => void,
): Promise<boolean> {
  const other = otherIcon[name];
  if (!isOn && other && switches[other] === false && (await writers[other](true)))
    show(other, true);
  const isTaken = await writers[name](isOn);
  if (isTaken) show(name, isOn);
  return isTaken;
}
