/*
 * Serves the prompt settings: list, read, save and reset. `describe` joins a built-in template
 * with the user's text from `config`, and both reading methods build on it. Parameters pass
 * through `named` before the store is touched.
 */
import { z } from 'zod';
import type { WritableConfigStore } from '../config/store.ts';
import type { MethodTable } from '../contracts.ts';
import { translate } from '../texts/translate.ts';
import { fillTemplate, type TemplateName, templates } from './templates.ts';

const names = Object.keys(templates) as TemplateName[];
/** Names become file names, so only the known ones pass. */
const named = z.object({ name: z.enum(names) });

export function promptMethods(config: WritableConfigStore): MethodTable {
  async function describe(name: TemplateName) {
    const { content: defaultContent } = templates[name];
    const description = translate(templates[name].description);
    const userContent = await config.customPrompt(name);
    // Only undefined means that there is no text of the user's; an empty one counts as customized
    // and is returned as the content.
    const isCustomized = userContent !== undefined;
    return { name, description, defaultContent, userContent, isCustomized };
  }

  return {
    'config/prompts/list': async () => ({ prompts: await Promise.all(names.map(describe)) }),
    async 'config/prompts/get'(params) {
      const { name, userContent, defaultContent, isCustomized } = await describe(
        named.parse(params).name,
      );
      return { name, content: userContent ?? defaultContent, defaultContent, isCustomized };
    },
    async 'config/prompts/save'(params) {
      const { name, content } = named.extend({ content: z.string() }).parse(params);
      // A trial run whose result is dropped: a faulty template throws here, before `changePrompt`,
      // so the stored text stays as it was.
      await fillTemplate(content, templates[name].sample);
      await config.changePrompt(name, content);
      return { message: `已保存 ${name}。` };
    },
    async 'config/prompts/reset'(params) {
      const { name } = named.parse(params);
      await config.changePrompt(name, undefined);
      return { message: `已重置 ${name}。` };
    },
  };
}
