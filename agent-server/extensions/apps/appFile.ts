import { z } from 'zod';

/** An app's name also names its file, on systems that ignore case and keep names for devices. */
const NAME =
  /^(?!(?:con|prn|aux|nul|com\d|lpt\d)$)[\p{Ll}\p{Lo}\p{N}][\p{Ll}\p{Lo}\p{N}_-]{0,59}$/u;
const PAGE_LIMIT = 5_000_000;

export const isAppName = (name: string): boolean => NAME.test(name);

const side = z.int().min(200).max(4_000);
export const appFields = {
  name: z.string().refine(isAppName, 'Use up to 60 lower-case letters, digits and hyphens.'),
  description: z.string().max(500),
  width: side,
  height: side,
};

const details = z.object({
  name: z.string().catch(''),
  description: appFields.description.catch(''),
  width: side.catch(800),
  height: side.catch(600),
  resizable: z.boolean().catch(true),
});

export type StoredApp = z.infer<typeof details> & { html: string };

/** The details follow the page, so the file is a page that any browser opens. */
const DETAILS_START = '\n<script type="application/json" id="orvane-app">';
const DETAILS_END = '</script>\n';

export function writeAppFile({ html, ...rest }: StoredApp): string {
  return html + DETAILS_START + JSON.stringify(rest).replaceAll('<', '\\u003c') + DETAILS_END;
}

function readDetails(json: string): z.infer<typeof details> {
  try {
    return details.parse(JSON.parse(json));
  } catch {
    // The page is what counts.
    return details.parse({});
  }
}

/** A page from elsewhere has no details; its name is empty then. */
export function readAppFile(text: string): StoredApp {
  const start = text.lastIndexOf(DETAILS_START);
  const end = text.indexOf('</script>', start);
  if (start < 0 || end < 0) return { ...readDetails('{}'), html: text };
  const html = text.slice(0, start) + text.slice(end + '</script>'.length).trimEnd();
  return { ...readDetails(text.slice(start + DETAILS_START.length, end)), html };
}

export function checkPage(html: string): void {
  if (html.length > PAGE_LIMIT) throw new Error('应用页面不能超过 5 MB。');
  if (!/<(?:!doctype html|html|body)[\s>]/i.test(html)) {
    throw new Error('这不是完整的 HTML 页面：缺少 <!doctype html>。');
  }
}

export function importedName({ name, html }: StoredApp): string {
  const wanted = name || (/<title>([^<]{1,200})/i.exec(html)?.[1] ?? '');
  const words = wanted.toLowerCase().match(/[\p{Ll}\p{Lo}\p{N}_]+/gu) ?? [];
  const made = words.join('-').slice(0, 54);
  return isAppName(name) ? name : isAppName(made) ? made : 'app';
}
