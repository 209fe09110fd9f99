/*
 * Keeps each provider in a JSON file of its own under `config/custom_providers` and turns the text
 * into checked records and back. Reading runs through `parseFile` and `readProvider`, which fill
 * in defaults and answer undefined where the address or the engine is unusable. An update merges
 * into the raw stored record instead of the checked one, since the checked one has already lost
 * the fields unknown here. The file name is the id, so a `name` inside the file has no effect on
 * reading.
 */
import { mkdir, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { CLOUD_PROVIDER_NAME, isCloudProvider } from '../../shared/cloudModels.ts';
import { rm } from '../config/busyFiles.ts';
import { changeFile, createFile, isMissing, readTextFile } from '../config/changeFile.ts';
import { isObject } from '../../shared/jsonObject.ts';
import type { JsonObject } from '../contracts.ts';

/** What a provider file holds; fields nobody here knows stay in it. */
export interface CustomProvider {
  name: string;
  display_name: string;
  engine: 'openai' | 'anthropic' | 'ollama';
  base_url: string;
  base_path?: string | undefined;
  models: CustomModel[];
  headers: Record<string, string>;
  requires_auth: boolean;
  supports_streaming?: boolean | undefined;
  preserves_thinking?: boolean | undefined;
  toolshim: boolean;
  catalog_provider_id?: string | undefined;
}

export interface CustomModel {
  name: string;
  context_limit?: number | undefined;
  supports_vision?: boolean | undefined;
}

/** The providers that users add, one file each; the desktop program edits these files too. */
export class CustomProviders {
  readonly #folder: string;

  constructor(root: string) {
    this.#folder = join(root, 'config', 'custom_providers');
  }

  async list(): Promise<CustomProvider[]> {
    // Before the first provider is created there may be no folder, which counts as an empty list.
    // Other errors, such as a denied permission, reach the caller.
    const names = await readdir(this.#folder).catch((error: unknown) => {
      if (isMissing(error)) return [];
      throw error;
    });
    const ids = names.flatMap((name) => (name.endsWith('.json') ? [name.slice(0, -5)] : []));
    // Sorting makes the order independent of how the file system hands out the names, and
    // `Promise.all` keeps it.
    const providers = await Promise.all(ids.toSorted().map((id) => this.read(id)));
    return providers.filter((provider) => provider !== undefined);
  }

  async read(id: string): Promise<CustomProvider | undefined> {
    // The check comes before the path is built: an id such as `../x` answers undefined without
    // touching the disk.
    if (!isProviderId(id)) return undefined;
    return readProvider(id, parseFile(await readTextFile(this.#path(id))));
  }

  /** Answers the new provider's id. */
  async create(fields: Omit<CustomProvider, 'name'>): Promise<string> {
    await mkdir(this.#folder, { recursive: true, mode: 0o700 });
    // A name without Latin letters or digits leaves an empty text here and becomes
    // `custom_provider`.
    const words = snakeCase(fields.display_name) || 'provider';
    // The account's provider is known by its id alone.
    const isImpostor =
      isCloudProvider(`custom_${words}`) && fields.display_name !== CLOUD_PROVIDER_NAME;
    const base = isImpostor ? `custom_own_${words}` : `custom_${words}`;
    // Whether a name is free shows only in the attempt to create the file: after `custom_x` come
    // `custom_x_1`, `custom_x_2` and so on. Errors other than a taken name end the loop.
    for (let count = 0; ; count += 1) {
      const name = count === 0 ? base : `${base}_${count}`;
      try {
        await createFile(this.#path(name), 0o600, toText({ name, ...fields }));
        return name;
      } catch (error) {
        const taken = error instanceof Error && 'code' in error && error.code === 'EEXIST';
        if (!taken) throw error;
      }
    }
  }

  /** Keeps what is known about models that stay. False when there is no such provider. */
  async update(id: string, fields: Omit<CustomProvider, 'name'>): Promise<boolean> {
    if (!(await this.read(id))) return false;
    await changeFile(this.#path(id), 0o600, (text) => {
      const stored = parseFile(text);
      const known = Array.isArray(stored['models']) ? stored['models'].filter(isObject) : [];
      // The given fields win over the stored ones. A key that is present but undefined wins too,
      // and `JSON.stringify` then drops it, so `context_limit: undefined` erases a stored limit
      // while leaving the key out keeps it. Models missing from `fields.models` disappear.
      const models = fields.models.map((model) => ({
        ...known.find((other) => other['name'] === model.name),
        ...model,
      }));
      return toText({ ...stored, ...fields, models });
    });
    return true;
  }

  async remove(id: string): Promise<void> {
    if (isProviderId(id)) await rm(this.#path(id), { force: true });
  }

  #path(id: string): string {
    return join(this.#folder, `${id}.json`);
  }
}

/** Ids become file names. */
function isProviderId(id: string): boolean {
  // Dots and slashes do not match, so an id cannot lead out of the folder.
  return /^[\w-]{1,200}$/.test(id);
}

/**
 * `MyServer (2)` becomes `my_server_2`. Runs of other characters shrink to one underscore, so one
 * at each end is all there is to trim. The cut at 60 leaves room for the prefix and the counter
 * within the 200 characters an id may have.
 */
function snakeCase(name: string): string {
  const words = name.replace(/([a-z\d])([A-Z])/g, '$1 $2').toLowerCase();
  return words
    .replace(/[^a-z\d]+/g, '_')
    .replace(/^_|_$/g, '')
    .slice(0, 60);
}

function toText(record: object): string {
  return `${JSON.stringify(record, null, 2)}\n`;
}

/**
 * A missing file and broken JSON both give an empty record, which `readProvider` then turns down
 * for want of an address.
 */
function parseFile(text: string | undefined): JsonObject {
  try {
    const record: unknown = JSON.parse(text ?? '{}');
    return isObject(record) ? record : {};
  } catch {
    return {};
  }
}

/** A record that cannot be a provider is passed over: one bad file must not hide the others. */
function readProvider(id: string, record: JsonObject): CustomProvider | undefined {
  const { display_name, engine, base_url, models, headers } = record;
  if (typeof base_url !== 'string' || !URL.canParse(base_url)) return undefined;
  if (engine !== 'openai' && engine !== 'anthropic' && engine !== 'ollama') return undefined;
  // Unset flags differ: a key is required unless the file says false, and `toolshim` needs an
  // explicit true. Streaming and thinking stay undefined, which `plainEngine` takes as yes.
  return {
    name: id,
    display_name: textOf(display_name) ?? id,
    engine,
    base_url,
    base_path: textOf(record['base_path']),
    models: (Array.isArray(models) ? models : []).flatMap(readModel),
    headers: isObject(headers) ? textsOf(headers) : {},
    requires_auth: record['requires_auth'] !== false,
    supports_streaming: flagOf(record['supports_streaming']),
    preserves_thinking: flagOf(record['preserves_thinking']),
    toolshim: record['toolshim'] === true,
    catalog_provider_id: textOf(record['catalog_provider_id']),
  };
}

function readModel(model: unknown): CustomModel[] {
  if (!isObject(model) || typeof model['name'] !== 'string') return [];
  // A limit of zero or less becomes undefined; as a number it would stop the `??` chain in
  // `factsOf` before the better sources.
  const limit = model['context_limit'];
  return [
    {
      name: model['name'],
      context_limit: typeof limit === 'number' && limit > 0 ? limit : undefined,
      supports_vision: flagOf(model['supports_vision']),
    },
  ];
}

function textOf(value: unknown): string | undefined {
  return typeof value === 'string' && value !== '' ? value : undefined;
}

function flagOf(value: unknown): boolean | undefined {
  return typeof value === 'boolean' ? value : undefined;
}

/**
 * Headers whose value is empty or not a text are dropped.
 */
function textsOf(record: JsonObject): Record<string, string> {
  const entries = Object.entries(record);
  return Object.fromEntries(
    entries.filter((entry): entry is [string, string] => textOf(entry[1]) !== undefined),
  );
}
