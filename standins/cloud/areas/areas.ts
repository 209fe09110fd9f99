/*
 * Builds one POST route that serves the actions of all areas. The areas are set up once, when the
 * route is made, and their actions go into a map. A request passes the account check, then the
 * lookup, and only then does its action run; a Refusal thrown on the way ends it.
 */
import { type Area, type Data, ok, Refusal, type Route, type Service } from '../contract.ts';
import { channelAuthArea } from './channelAuth.ts';
import { cloudArea } from './cloud.ts';
import { commerceArea } from './commerce.ts';
import { enterpriseArea } from './enterprise.ts';
import { libraryArea } from './library.ts';
import { modelOptionsArea } from './modelOptions.ts';
import { profileArea } from './profile.ts';
import { workbenchArea } from './workbench.ts';

const areas: { [name: string]: (service: Service) => Area } = {
  'channel-auth': channelAuthArea,
  cloud: cloudArea,
  commerce: commerceArea,
  enterprise: enterpriseArea,
  library: libraryArea,
  'model-options': modelOptionsArea,
  profile: profileArea,
  workbench: workbenchArea,
};

/** The application asks every area through one address, and names the action in the body. */
export function areaRoutes(service: Service): Route[] {
  // Keys join area and action, so a POST to /orvane/commerce with action "order/create" finds
  // "commerce/order/create". A Map also keeps inherited names such as "constructor" from matching.
  const actions = new Map(
    Object.entries(areas).flatMap(([name, areaOf]) =>
      Object.entries(areaOf(service)).map(([action, run]) => [`${name}/${action}`, run] as const),
    ),
  );
  return [
    {
      method: 'POST',
      path: /^\/orvane\/[a-z-]+$/,
      credential: 'access',
      answer: async (request) => {
        const { path, body, account } = request;
        if (body['account'] !== account.username) throw new Refusal(403, '账号与登录不一致。');
        const run = actions.get(`${path.split('/').at(-1)}/${String(body['action'])}`);
        if (!run) throw new Refusal(400, '演示服务未提供此操作。');
        const data = body['data'];
        return ok(await run(request, typeof data === 'object' && data ? (data as Data) : {}));
      },
    },
  ];
}
