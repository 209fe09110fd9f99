import { CLOUD_KEY_OWNER, isCloudProvider } from '../../shared/cloudModels.ts';
import { type ChosenModel, ModelError } from '../contracts.ts';
import type { TurnServices } from './services.ts';

const ACCOUNT_CHANGED = 'Orvane 账号已切换，这一轮停在这里。发送“继续”可以接着做。';

/**
 * The services for one turn. The cloud bills whoever is signed in, so its models answer only as long
 * as that is the account for which the turn began.
 */
export async function forOnePayer<Services extends TurnServices>(
  services: Services,
): Promise<Services> {
  const { config, providers } = services;
  const payer = await config.read(CLOUD_KEY_OWNER);

  async function choose(provider: string, model: string): Promise<ChosenModel> {
    const chosen = await providers.choose(provider, model);
    if (!isCloudProvider(provider)) return chosen;
    const engine: ChosenModel['engine'] = {
      async *stream(request, signal) {
        if ((await config.read(CLOUD_KEY_OWNER)) !== payer) {
          throw new ModelError(ACCOUNT_CHANGED, 'other');
        }
        yield* chosen.engine.stream(request, signal);
      },
    };
    return { ...chosen, engine };
  }

  return { ...services, providers: { ...providers, choose } };
}
