/*
 * Checks the logic behind the provider forms without rendering anything: the round trip of a
 * custom provider, the header rules, the values of settings and the provider search. The tests
 * share a stored provider and a builder for setting keys. They change spread copies, never the
 * shared object, so their order does not matter.
 */
import { expect, test } from 'vitest';
import type { CustomProviderRequest, ProviderConfigKey } from '../../agent/providers/providers.ts';
import { findPairFault } from '../../shell/ui/pairs.ts';
import { findFaults, toFields, toRequest } from './custom/customProviderFields.ts';
import {
  dropProviderName,
  findMissingKeys,
  formatConfigKeyTitle,
  groupConfigKeys,
  valueToSave,
  withLoadedValues,
} from './providerConfig.ts';
import { findProviders } from './providerSearch.ts';

/**
 * Streaming and toolshim are the opposite of what toFields assumes for a new provider, so a field
 * lost on the round trip would show.
 */
const stored: CustomProviderRequest = {
  engine: 'Anthropic',
  display_name: 'Office models',
  api_url: 'https://models.example',
  base_path: 'team/v1',
  models: ['a', 'b'],
  supports_streaming: false,
  requires_auth: true,
  headers: { 'X-Team': 'red' },
  catalog_provider_id: 'catalog-1',
  toolshim: true,
  preserves_thinking: true,
};

test('an untouched provider is saved as it was, and keeps its key', () => {
  const fields = toFields(stored);
  expect(findFaults(fields, stored)).toEqual([]);
  const engine = 'anthropic_compatible';
  // Two things differ from the stored provider: the engine takes its normalized name, and the key
  // is empty because none was typed.
  expect(toRequest(fields, stored)).toEqual({ ...stored, engine, api_key: '' });
});

test('what is missing from a new provider is named', () => {
  // The models text ' , ' splits into two blank parts, which are both dropped, so it counts as
  // empty.
  const fields = { ...toFields(undefined), requiresAuth: true, models: ' , ' };
  expect(findFaults(fields, undefined)).toEqual(['displayName', 'apiUrl', 'apiKey', 'models']);
  // Turning the key on for a provider without one asks for it, too.
  const open = { ...stored, requires_auth: false };
  // The stored provider needed no key before, so there is none to fall back on.
  expect(findFaults({ ...toFields(open), requiresAuth: true }, open)).toEqual(['apiKey']);
});

test('names are trimmed; a header that was typed and not added is sent when it is valid', () => {
  const fields = {
    ...toFields(stored),
    models: ' one ,, two，three、four,',
    newHeader: { key: 'X-New', value: ' 1 ' },
  };
  const { models, headers } = toRequest(fields, stored);
  expect([models, headers]).toEqual([
    ['one', 'two', 'three', 'four'],
    { 'X-Team': 'red', 'X-New': '1' },
  ]);
  // The name differs from the stored one in case alone. That is a duplicate, so the new row is
  // dropped and 'red' stays.
  const repeated = { ...fields, newHeader: { key: 'x-team', value: 'blue' } };
  expect(toRequest(repeated, stored).headers).toEqual({ 'X-Team': 'red' });
});

test.each([
  [{ key: ' ', value: 'x' }, 'bothRequired'],
  [{ key: 'X Team', value: 'x' }, 'noSpaces'],
  [{ key: 'x-team', value: 'x' }, 'duplicate'],
  [{ key: 'X-Other', value: 'x' }, undefined],
])('the header %j: %s', (header, fault) => {
  expect(findPairFault(header, [{ key: 'X-Team', value: 'red' }])).toBe(fault);
});

/**
 * Builds a setting that is optional, not secret and without a default; change is spread last and
 * so wins.
 */
const key = (name: string, change: Partial<ProviderConfigKey> = {}): ProviderConfigKey => ({
  name,
  required: false,
  secret: false,
  default: null,
  oauth_flow: false,
  device_code_flow: false,
  primary: false,
  ...change,
});

test('stored values fill a form without undoing what was typed', () => {
  // HOST was emptied by hand. An empty string is still typed input, so it must win over the stored
  // address.
  const typed = { KEY: { value: 'new key' }, HOST: { value: '' } };
  const values = withLoadedValues(typed, {
    KEY: { serverValue: { maskedValue: '••••' } },
    HOST: { serverValue: 'https://old.example' },
    PATH: { value: 'v1' },
  });
  expect(Object.entries(values).map(([name, value]) => [name, valueToSave(value)])).toEqual([
    ['KEY', 'new key'],
    ['HOST', ''],
    ['PATH', 'v1'],
  ]);
});

test('a stored secret need not be typed again and is not sent back', () => {
  const keys = [key('KEY', { required: true, secret: true }), key('HOST', { required: true })];
  // The masked KEY counts as present for findMissingKeys, yet valueToSave gives nothing for it.
  // HOST has no entry at all and is therefore missing.
  const values = { KEY: { serverValue: { maskedValue: '••••' } } };
  expect([findMissingKeys(keys, values), valueToSave(values.KEY)]).toEqual([['HOST'], undefined]);
});

test('settings with a default stand behind those that must be filled in', () => {
  const keys = [key('HOST', { required: true, default: 'x' }), key('KEY', { required: true })];
  const names = ({ main, optional }: ReturnType<typeof groupConfigKeys>) =>
    [main, optional].map((group) => group.map(({ name }) => name));
  // KEY has no default and comes to the front, while HOST can rely on its own.
  expect(names(groupConfigKeys(keys))).toEqual([['KEY'], ['HOST']]);
  // With HOST alone the main group would be empty, so all keys move there instead.
  expect(names(groupConfigKeys(keys.slice(0, 1)))).toEqual([['HOST'], []]);
});

// The second row keeps its whole name, as AWS_REGION does not start with AWS_BEDROCK_. In the
// third, the hyphen of the provider becomes an underscore before the prefix is compared.
test.each([
  ['OLLAMA_TIMEOUT', 'ollama', 'Timeout'],
  ['AWS_REGION', 'aws_bedrock', 'AWS Region'],
  ['MY_PROV_REGION', 'my-prov', 'Region'],
])('%s of %s is called %s', (name, provider, title) => {
  expect(formatConfigKeyTitle(dropProviderName(name, provider))).toBe(title);
});

test('configured providers come first; searching also finds the others', () => {
  const provider = (name: string, change: object = {}) => ({
    name,
    provider_type: 'Builtin',
    is_configured: false,
    is_available: true,
    visible_in_setup: true,
    deprecated: false,
    featured: false,
    uses_acp: false,
    metadata: {
      name,
      display_name: name,
      description: 'Speaks the OpenAI protocol',
      default_model: '',
      model_doc_link: '',
      config_keys: [],
      known_models: [],
    },
    ...change,
  });
  // The order is deliberately not the expected one, and 'hidden' is neither featured nor
  // configured.
  const providers = [
    provider('hidden'),
    provider('featured', { featured: true }),
    provider('Beta', { is_configured: true }),
    provider('alpha', { is_configured: true }),
  ];
  // 'alpha' is also among the others, so a missing check for known names would list it twice.
  const found = (search: string) =>
    findProviders(providers, [provider('alpha'), provider('other')], search).map(
      ({ name }) => name,
    );
  expect(found(' ')).toEqual(['alpha', 'Beta', 'featured']);
  // The match comes from the description. The others follow after the sorted providers.
  expect(found(' openai ')).toEqual(['alpha', 'Beta', 'featured', 'hidden', 'other']);
  expect(found('nothing')).toEqual([]);
});
