/*
 * Checks the addresses `apiUrl` builds from the many ways a base address and a path can be
 * written. Each table row becomes a test of its own around a provider from `custom`, and nothing
 * is sent over the network.
 */
import { expect, test } from 'vitest';
import { apiUrl } from './endpoints.ts';
import type { Provider } from './providers.ts';

/**
 * `engine` stays `openai` even for the Ollama cases, because `apiUrl` goes by `kind` alone.
 */
function custom(base_url: string, base_path?: string, kind: Provider['kind'] = 'openai'): Provider {
  return {
    id: 'custom_x',
    name: 'X',
    description: '',
    kind,
    settings: [],
    values: {},
    storedSecrets: [],
    configured: true,
    models: [],
    custom: {
      name: 'custom_x',
      display_name: 'X',
      engine: 'openai',
      base_url,
      base_path,
      models: [],
      headers: {},
      requires_auth: false,
      toolshim: false,
    },
  };
}

// `/v1` is added only when no path is given and the address shows neither a version, a known
// operation nor a final `/inference`: `/api` gets it, `/v1beta/openai` does not. Parts repeated in
// address and path appear once.
test.for([
  ['https://a.example', undefined, 'https://a.example/v1/'],
  ['https://a.example/', 'v1/chat/completions', 'https://a.example/v1/'],
  ['https://a.example/v1/', undefined, 'https://a.example/v1/'],
  ['https://a.example/v1beta/openai', undefined, 'https://a.example/v1beta/openai/'],
  ['https://a.example/api', undefined, 'https://a.example/api/v1/'],
  ['https://a.example', '/project_id/v1', 'https://a.example/project_id/v1/'],
  ['https://a.example/x/chat/completions', undefined, 'https://a.example/x/'],
  ['https://a.example/v1', 'v1/chat/completions', 'https://a.example/v1/'],
  ['https://a.example/v1', 'project_id/v1', 'https://a.example/project_id/v1/'],
  ['https://a.example/project_id/v1', 'project_id/v1', 'https://a.example/project_id/v1/'],
  ['https://a.example/api/v3', 'chat/completions', 'https://a.example/api/v3/'],
  ['https://a.example/inference', undefined, 'https://a.example/inference/'],
] as const)('%s with %s', ([url, path, base]) => {
  const provider = custom(url, path);
  const addresses = ['chat/completions', 'models'].map((operation) => apiUrl(provider, operation));
  expect(addresses).toEqual([`${base}chat/completions`, `${base}models`]);
});

// A final `/v1`, `/api` or `/api/chat` is cut off before `/api/tags` is added, so the four
// spellings meet in one address.
test.for([
  ['http://a.example:11434', undefined],
  ['http://a.example:11434/v1', undefined],
  ['http://a.example:11434/api/', undefined],
  ['http://a.example:11434', 'api/chat'],
])('Ollama at %s with %s', ([url = '', path]) => {
  expect(apiUrl(custom(url, path, 'ollama'), 'tags')).toBe('http://a.example:11434/api/tags');
  // Folders of a gateway in front of the server are no such ending and must survive.
  const behind = custom('http://a.example/gate', 'ollama', 'ollama');
  expect(apiUrl(behind, 'chat')).toBe('http://a.example/gate/ollama/api/chat');
});
