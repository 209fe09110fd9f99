/*
 * Lists the browser controllers that the platform supports, each with a switch and a line on its
 * state. Detection runs once after mounting and has to succeed before a switch can be used. From
 * then on a switch hands its work to switchController, and all switches are locked until that
 * ends. Whether a controller is on is read from the store, whereas installed browsers, the running
 * change and the last failure are local state.
 */
import { useEffect, useState } from 'react';
import type { BrowserId } from '../../../../shared/bridge.ts';
import { getErrorMessage } from '../../../agent/connection/agentErrors.ts';
import { useConfig } from '../../../shell/config/ConfigContext.tsx';
import { Spinner } from '../../../shell/ui/Spinner.tsx';
import { Switch } from '../../../shell/ui/Switch.tsx';
import { ExtensionIcon } from '../../icons/OrvaneFeatureIcon.tsx';
import { ExtensionGrid } from '../ExtensionCard.tsx';
import { MissingNote } from '../MissingNote.tsx';
import {
  type BrowserController,
  describeController,
  findInstalledBrowsers,
  supportedControllers,
  switchController,
} from './browserControllers.ts';

/** The browsers that the agent can drive. `missingKeys` name extensions without their program. */
export function BrowserControllers({ missingKeys }: { missingKeys: readonly string[] }) {
  const store = useConfig();
  const controllers = supportedControllers();
  // Undefined until detection has answered, and also after it failed; the switches stay disabled
  // in both cases.
  const [installed, setInstalled] = useState<readonly BrowserId[]>();
  // The direction is kept with the id because switching off shows the spinner but leaves the usual
  // text in place.
  const [busy, setBusy] = useState<{ id: BrowserId; on: boolean }>();
  const [failure, setFailure] = useState('');

  useEffect(() => {
    // An error without a message still needs a text, as an empty failure would show no alert.
    findInstalledBrowsers().then(setInstalled, (error: unknown) =>
      setFailure(getErrorMessage(error) || '浏览器检测失败'),
    );
  }, []);

  async function toggle(controller: BrowserController, on: boolean): Promise<void> {
    setBusy({ id: controller.id, on });
    // Removes the alert of an earlier attempt, which would otherwise stand beside the new one.
    setFailure('');
    try {
      await switchController(store, controller, on);
      // Switching on has made sure of the browser, so it is added without detecting again. The id
      // may then occur twice, which changes nothing for the lookup with includes.
      if (on) setInstalled([...(installed ?? []), controller.id]);
    } catch (error) {
      setFailure(getErrorMessage(error) || '浏览器控制器启用失败');
    }
    // Reached after a failure too, because the catch does not throw again; otherwise all switches
    // would stay locked.
    setBusy(undefined);
  }

  return (
    <section aria-label="浏览器控制" className="grid gap-3">
      <div className="flex flex-wrap items-center gap-x-3">
        <h2 className="text-md font-semibold">浏览器控制</h2>
        {controllers.some(({ extension }) => missingKeys.includes(extension)) && <MissingNote />}
      </div>
      <ExtensionGrid>
        {controllers.map((controller) => {
          const { id, name, extension } = controller;
          // Needs an entry that is both present and enabled. A controller never added and one
          // switched off look the same.
          const isOn = store.extensionsList.some((one) => one.name === extension && one.enabled);
          return (
            <li key={id} className="flex items-center gap-3 rounded-lg border px-4 py-3">
              <ExtensionIcon name={extension} className="size-9" />
              <div className="min-w-0 flex-1 text-sm">
                <h3 className="text-md font-semibold">{name}</h3>
                <output className="block text-xs text-text-secondary">
                  {describeController(installed?.includes(id), busy?.id === id && busy.on)}
                </output>
              </div>
              {busy?.id === id && <Spinner className="text-text-secondary" />}
              <Switch
                aria-label={`${isOn ? '关闭' : '启用'} ${name} 控制器`}
                checked={isOn}
                disabled={busy !== undefined || !installed}
                onCheckedChange={(on) => void toggle(controller, on)}
              />
            </li>
          );
        })}
      </ExtensionGrid>
      {failure && (
        <p role="alert" className="text-sm text-text-danger">
          {failure}
        </p>
      )}
    </section>
  );
}
