import { type Area, type Data, Refusal, type Service, textOf } from '../contract.ts';
import { publicSearch } from '../publicSearch.ts';
import { finishUpload, startUpload } from '../uploads.ts';

const providerOperations = new Map<string, typeof finishUpload>([
  ['upload_start', startUpload],
  ['upload_finish', finishUpload],
]);

export function cloudArea(service: Service): Area {
  return {
    list: () => ({ items: [] }),
    'public-search': (_request, data) => publicSearch(data),
    matrix: ({ account }, { op, operation, payload }) => {
      const run = op === 'provider' && providerOperations.get(textOf(operation));
      if (!run) throw new Refusal(400, '演示服务未提供此操作。');
      return run(service, account, { ...(payload as Data) });
    },
  };
}
