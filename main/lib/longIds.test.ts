import { expect, test } from 'vitest';
import { keepLongIds } from './longIds.ts';

test.each([
  ['{"publish_id":100000001}', { publish_id: '100000001' }],
  ['{"data":{"msg_id":9007199254740993}}', { data: { msg_id: '9007199254740993' } }],
  ['{"user_comment_id":90071992547409931}', { user_comment_id: '90071992547409931' }],
  ['{"errcode":-1,"size":1e300,"ratio":0.5}', { errcode: -1, size: 1e300, ratio: 0.5 }],
])('%s keeps every digit of its ids', (text, value) => {
  expect(JSON.parse(text, keepLongIds)).toEqual(value);
});
