/*
 * Builds the HTML on which the user picks a model, as one string with its styles inside. The page
 * reports an answer by navigation alone: each option that can be chosen is a link ending in its
 * id, and the footer holds a link for cancelling. Whoever shows the page must catch these
 * addresses and apply `isChoosable` again to what they name.
 */
import type { ModelChooserOption, ModelChooserRequest } from './contracts.ts';

export const CHOOSE = 'orvane-model://choose/';
const CANCEL = 'orvane-model://cancel';

const entities: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' };
/**
 * All four characters are replaced in a single pass, so the `&` of a fresh `&lt;` is not escaped
 * again. Single quotes stay as they are, so attributes here must use double quotes.
 */
const escape = (value: string | number) => String(value).replace(/[&<>"]/g, (c) => entities[c]!);

const style = `
:root { color-scheme: light dark; --ground: #fff; --text: #222832; --faint: #5c6573;
  --line: #dbe0e7; --hover: #f5f7fa; --accent: #1c60a6; }
@media (prefers-color-scheme: dark) { :root { --ground: #131518; --text: #dde0e4;
  --faint: #979ca4; --line: #2f3237; --hover: #1d1f23; --accent: #7fb6ee; } }
* { box-sizing: border-box; margin: 0; }
body { display: flex; flex-direction: column; height: 100vh; background: var(--ground);
  color: var(--text); font: 14px/1.5 system-ui, "PingFang SC", "Microsoft YaHei", sans-serif; }
header, footer { padding: 16px 20px; }
header { border-bottom: 1px solid var(--line); }
footer { display: flex; align-items: center; justify-content: space-between; gap: 16px;
  border-top: 1px solid var(--line); }
h1 { font-size: 16px; font-weight: 600; }
p, small { color: var(--faint); overflow-wrap: anywhere; }
small { font-size: 12px; }
ul { flex: 1; overflow: auto; padding: 8px; list-style: none; }
li > * { display: flex; align-items: center; justify-content: space-between; gap: 16px;
  min-height: 60px; padding: 8px 12px; border-radius: 8px; color: inherit; text-decoration: none; }
li > div { color: var(--faint); }
li small { display: block; }
a { color: var(--accent); outline-offset: -2px; }
li > a:hover, li > a:focus-visible { background: var(--hover); }
li > a:focus-visible, footer a:focus-visible { outline: 2px solid var(--accent); }
.name { min-width: 0; overflow-wrap: anywhere; }
.price { flex: none; max-width: 45%; text-align: right; }
a .price { color: var(--accent); }
footer a { flex: none; padding: 4px 8px; border-radius: 6px; }`;

/** Also the rule for what the window accepts as an answer. */
export const isChoosable = ({ disabled, cost }: ModelChooserOption, balance: number): boolean =>
  !disabled && cost <= balance;

function renderOption(option: ModelChooserOption, balance: number, isFirst: boolean): string {
  const { id, name, description, cost, priceLabel, disabled } = option;
  // Only a missing label falls back to the cost, so a cost of 30 reads "30 Sorvel点"; an empty
  // label stays empty.
  const price = escape(priceLabel ?? `${cost} Sorvel点`);
  const text =
    `<span class="name"><span><b>${escape(name)}</b> · #${id}</span>` +
    `<small>${escape(description)}</small></span>`;
  // An option that cannot be chosen stays visible, but as a `div` without an address. With a
  // balance of 20, a cost of 30 shows the lack of balance as its reason, unless `disabled` gives
  // another, which comes first.
  if (!isChoosable(option, balance)) {
    const reason = escape(disabled || '余额不足');
    return `<li><div>${text}<span class="price">${price}<small>${reason}</small></span></div></li>`;
  }
  const focus = isFirst ? ' autofocus' : '';
  return `<li><a href="${CHOOSE}${id}"${focus}>${text}<span class="price">${price}\u3000›</span></a></li>`;
}

/** A page without scripts, whose links are the answers. */
export function renderModelChooserPage(request: ModelChooserRequest): string {
  const { title = '选择视频模型', site, spec, balance, options } = request;
  // Focus goes to the first option that can be chosen, not to the first row. When there is none,
  // `first` is undefined and no row gets it.
  const first = options.find((option) => isChoosable(option, balance));
  const rows = options.map((option) => renderOption(option, balance, option === first));
  // The policy blocks everything the page might load and lets in inline styles alone, without
  // which the `style` element would have no effect.
  return `<!doctype html>
<html lang="zh-CN">
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'; base-uri 'none'; form-action 'none'">
<title>Orvane · Sorvel</title>
<style>${style}</style>
</head>
<body>
<header>
<h1>${escape(title)}</h1>
<p>${escape(spec)}</p>
<small>${escape(site)} · 可用 ${balance} Sorvel点 · ${options.length} 个选项</small>
</header>
<ul>
${rows.join('\n')}
</ul>
<footer><small>选择后还需确认费用。关闭窗口会取消本次操作。</small><a href="${CANCEL}">取消</a></footer>
</body>
</html>`;
}
