import { randomUUID } from 'node:crypto';
import { afterAll, expect, test } from 'vitest';
import { openCloud } from '../standins/cloud/testing/areaClient.ts';
import { type MatrixAgentOperation, matrixAgentOperations } from './matrixOperations.ts';

const cloud = await openCloud('cloud', {}, afterAll);
const ask = (data: object) => cloud.ask('demo', 'matrix', data);
const { scope } = await ask({ op: 'summary' });
const operations: [string, MatrixAgentOperation][] = Object.entries(matrixAgentOperations);

test.each(operations)('the example of %s does what it says', async (operation, told) => {
  const { isRequest, example, parameters } = told;
  if (!isRequest) {
    const answer = await ask({ op: 'provider', scope, operation, payload: example });
    expect(answer.records ?? answer.music ?? answer).toContainEqual(expect.any(Object));
  } else {
    const filing = { op: 'submit', scope, operation, title: '示例', payload: example };
    const { id } = await ask({ ...filing, requestId: randomUUID() });
    expect(await ask({ op: 'approve', scope, id })).toEqual({});
  }
  for (const name of Object.keys(example)) expect(parameters.join('\n')).toContain(name);
});
