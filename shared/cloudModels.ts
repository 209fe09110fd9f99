const retiredFamilies = [
  'gpt-5.6-',
  'gpt-6-',
  'gpt-6.1-',
  'claude-opus-4-',
  'claude-sonnet-4-',
  'claude-haiku-4-',
  'gemini-3.',
  'gemini-3-',
];

const preferredModels = [
  'gemini-4-hydrogen',
  'claude-sonnet-5-5',
  'gemini-4-hydrogen-medium',
  'claude-sonnet-5',
];

export function isRetiredCloudModel(id: string): boolean {
  if (id === 'claude-fable-5') return true;
  return id !== 'gemini-3.8-flash' && retiredFamilies.some((family) => id.startsWith(family));
}

/** Whether an id looks like a chat model, for the time when the catalogue cannot be read. */
export function isChatModelName(id: string): boolean {
  return /^(gpt|claude|gemini|nemotron)[\w.-]*$/i.test(id) && !/image/i.test(id);
}

/** Settings belong to the model, whatever effort its id names. */
export function toBaseCloudModelId(id: string): string {
  return /^gemini-4-hydrogen-(low|medium|high|xhigh)$/.test(id) ? 'gemini-4-hydrogen' : id;
}

/** "gpt-7.2-mini" is version 7.2. */
function gptVersion(id: string): [major: number, minor: number] {
  const [major, minor] = (id.split('-')[1] ?? '').split('.');
  return [Number(major) || 0, Number(minor) || 0];
}

function compareGptModels(left: string, right: string): number {
  const [leftMajor, leftMinor] = gptVersion(left);
  const [rightMajor, rightMinor] = gptVersion(right);
  const astraFirst = Number(right.endsWith('-astra')) - Number(left.endsWith('-astra'));
  const byId = left < right ? -1 : 1;
  return rightMajor - leftMajor || rightMinor - leftMinor || astraFirst || byId;
}

/** The model to keep or to start with; "" when the list offers none. */
export function chooseDefaultCloudModel(ids: readonly string[], current?: string | null): string {
  const usable = ids.filter((id) => !isRetiredCloudModel(id));
  if (current && usable.includes(current)) return current;
  const newestGpt = usable
    .filter((id) => /^gpt-\d/.test(id) && !/image/i.test(id))
    .sort(compareGptModels)[0];
  const preferred = preferredModels.find((id) => ids.includes(id));
  return newestGpt ?? preferred ?? usable[0] ?? '';
}

/** What the provider of a signed-in account is called, with the agent too. */
export const CLOUD_PROVIDER_NAME = 'Orvane Cloud';

/** The agent's setting that names the account whose key it holds. */
export const CLOUD_KEY_OWNER = 'ORVANE_KEY_OWNER';

/**
 * The provider of a signed-in account, or a numbered copy: priced in credits, with settings that the
 * cloud itself applies. Users may give their own providers any name.
 */
export function isCloudProvider(id: string): boolean {
  return /^custom_orvane_cloud(?:_\d+)?$/.test(id);
}
