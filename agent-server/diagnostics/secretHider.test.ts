import { expect, test } from 'vitest';
import { findSecrets, hideInSettings, secretHider } from './secretHider.ts';

test('secrets among the settings are hidden there and wherever else they turn up', () => {
  const settings = {
    NIMBREL_MAX_TURNS: 5,
    TYPED_IN_THE_EDITOR_KEY: 'hush-plain',
    ENDPOINT: 'https://me:hush-password@example.com/hush-1234567890123456789/mcp?k=hush%2Fquery',
    extensions: {
      web: {
        headers: [
          { name: 'X-Team', value: 'Bearer hush-header' },
          { name: 'Pin', value: 'hush' },
        ],
      },
      local: {
        command: 'npx',
        args: [
          'some-server',
          '--api-key',
          'hush-option',
          '--auth=hush-joined',
          '--header',
          'X-Id: hush-id',
        ],
        env: { DATABASE: 'hush-variable' },
      },
    },
  };
  const hide = secretHider([...findSecrets(settings), 'hush-"stored"']);
  const printed = {
    text: 'hush-plain hush-password hush/query hush-header hush-option hush-joined hush-id hush-variable',
    file: JSON.stringify({ saved: 'hush-"stored"' }),
    unknown: ['password=hush-unknown', { apiKey: 'hush-field' }],
  };
  const hidden = JSON.stringify([hideInSettings(settings, hide), JSON.stringify(printed, hide)]);
  expect(hidden).not.toContain('hush');
  expect(hidden).toMatch(/"NIMBREL_MAX_TURNS":5.*example\.com.*X-Team.*npx.*some-server/);
});
