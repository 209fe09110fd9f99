import { coreErrorText, desktopBridge } from '../agent/bridge.ts';

/** Asks one area of the workbench. Fails with the text of the refusal. */
export type WorkbenchRequester = (operation: string, parameters?: object) => Promise<unknown>;

export function createWorkbenchRequester(
  username: string,
  area = 'publishing',
): WorkbenchRequester {
  return async (operation, parameters = {}) => {
    const { result, error } = await desktopBridge
      .orvaneWorkbenchRequest(area, operation, parameters, username)
      .catch((failure: unknown) => {
        throw new Error(coreErrorText(failure), { cause: failure });
      });
    if (error) throw new Error(error);
    return result;
  };
}
