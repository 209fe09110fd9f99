import { CLOUD_KEY_OWNER, isCloudProvider } from '../../shared/cloudModels.ts';
import { type ChosenModel, type ConfigStore, ModelError, type ModelEngine } from '../contracts.ts';
import type { TurnServices } from './services.ts';

const ACCOUNT_CHANGED = 'Orvane 账号已切换，这一轮停在这里。发送“继续”可以接着做。';
const PAYER_ABSENT =
  '这个定时任务由另一个 Orvane 账号付费，它现在没有登录，所以没有执行。登录那个账号后会按时执行；要改由当前账号付费，请在“定时任务”里修改它的时间并保存。';
const PAYER_GONE =
  '这个定时任务由另一个 Orvane 账号付费，它现在没有登录，所以停在这里，没有做完。发送“继续”可以接着做，由当前账号付费；以后也要由当前账号付费，请在“定时任务”里修改它的时间并保存。';

/** Whoever pays for a scheduled task is not signed in. */
export class AbsentPayerError extends ModelError {
  constructor(hasBegun: boolean) {
    super(hasBegun ? PAYER_GONE : PAYER_ABSENT, 'other');
  }
}

/** The account that pays for the cloud's models now. */
export async function readPayer(config: Pick<ConfigStore, 'read'>): Promise<string | undefined> {
  const owner = await config.read(CLOUD_KEY_OWNER);
  // While another account signs in, the setting is empty.
  return typeof owner === 'string' && owner ? owner : undefined;
}

/**
 * The services for one turn. The cloud bills whoever is signed in, so its models answer only as long
 * as that is the account for which the turn began, or `taskPayer` for a scheduled task at its time.
 */
export async function forOnePayer<Services extends TurnServices>(
  services: Services,
  taskPayer?: string,
): Promise<Services> {
  const { config, providers } = services;
  const readOwner = () => config.read(CLOUD_KEY_OWNER);
  const payer = taskPayer ?? (await readOwner());
  let refusal: AbsentPayerError | undefined;
  /** A model was asked: what it has done by then would be done twice by another run. */
  let hasBegun = false;

  async function requirePayer(): Promise<void> {
    if ((await readOwner()) === payer) return;
    if (taskPayer === undefined) throw new ModelError(ACCOUNT_CHANGED, 'other');
    throw (refusal = new AbsentPayerError(hasBegun));
  }

  /** With the last account its model has gone too, and the demo model would pass for it. */
  const standsIn = async (provider: string) =>
    provider === 'demo' && (await readPayer(config)) === undefined;

  async function choose(provider: string, model: string): Promise<ChosenModel> {
    const isCloud = isCloudProvider(provider);
    if (taskPayer !== undefined) {
      // A task without its picture or its sub-agent would pass for a finished one.
      if (refusal) throw refusal;
      if (isCloud || (await standsIn(provider))) await requirePayer();
    }
    const chosen = await providers.choose(provider, model);
    const ask: ModelEngine['stream'] = (request, signal) => {
      hasBegun = true;
      return chosen.engine.stream(request, signal);
    };
    if (!isCloud) return { ...chosen, engine: { stream: ask } };
    const engine: ModelEngine = {
      async *stream(request, signal) {
        await requirePayer();
        yield* ask(request, signal);
      },
    };
    return { ...chosen, engine };
  }

  return {
    ...services,
    ...(taskPayer !== undefined && { requireTaskPayer: requirePayer }),
    providers: { ...providers, choose },
  };
}
