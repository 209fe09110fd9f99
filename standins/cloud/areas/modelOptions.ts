/*
 * Lists the chat models with the effort and context that an account chose for each, and saves such
 * choices. Both actions answer the whole list, built from the catalog and the account's saved
 * options; an empty effort or a context of 0 means that nothing is chosen.
 */
import { chatModelsOf } from '../catalogs.ts';
import { type Area, type Data, Refusal, type Service, textOf } from '../contract.ts';
import type { Account } from '../state.ts';

export function modelOptionsArea(service: Service): Area {
  const chatModels = chatModelsOf(service);

  function modelOptions(account: Account) {
    return chatModels.map(({ health, multiplier, kind: _kind, ...model }) => ({
      ...model,
      effort: account.modelOptions[model.id]?.effort ?? '',
      context: account.modelOptions[model.id]?.context ?? 0,
      activeRequests: health?.activeRequests ?? 0,
      pricing: { multiplier },
    }));
  }

  function saveModelOption(account: Account, data: Data): void {
    const model = chatModels.find(({ id }) => id === data['model']);
    const effort = textOf(data['effort']);
    const context = Number(data['context'] ?? 0);
    // All checks come before the write, so a refused choice leaves the former one. For
    // nemotron-demo a context of 128,000 passes and 200,000 is refused.
    if (!model) throw new Refusal(404, '没有这个模型。');
    if (effort && !model.efforts.includes(effort)) throw new Refusal(400, '该思考强度不可用。');
    if (context && !model.contexts.includes(context)) throw new Refusal(400, '该上下文不可用。');
    account.modelOptions[model.id] = { effort, context };
    service.state.save();
  }

  return {
    list: ({ account }) => ({ models: modelOptions(account) }),
    save: ({ account }, data) => {
      saveModelOption(account, data);
      return { models: modelOptions(account) };
    },
  };
}
