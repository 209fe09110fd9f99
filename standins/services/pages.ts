/** The pages of the doubles: plain, and marked as what they are. */

const escapes: Record<string, string> = { '&': '&amp;', '<': '&lt;', '"': '&quot;' };

export const escapeHtml = (text: string): string =>
  text.replaceAll(/[&<"]/g, (character) => escapes[character] ?? '');

/** `content` is HTML. */
export function demonstrationPage(title: string, content: string) {
  const body = `<!doctype html>
<html lang="zh-CN"><meta charset="utf-8"><title>${escapeHtml(title)}</title>
<style>
  body { margin: 12vh auto; max-width: 34rem; padding: 0 1.5rem; font: 16px/1.7 sans-serif; }
  button { padding: 0.5rem 1.5rem; font: inherit; }
  code { user-select: all; overflow-wrap: anywhere; }
  small { color: #666; }
</style>
<small>演示 · 这个页面由本机的替身提供</small>
<h1>${escapeHtml(title)}</h1>
${content}</html>`;
  return { headers: { 'Content-Type': 'text/html; charset=utf-8' }, body };
}

/** A page with one button, which sends the page's own address by POST. */
export const agreementPage = (title: string, question: string) =>
  demonstrationPage(
    title,
    `<p>${escapeHtml(question)}</p><form method="post"><button>同意</button></form>`,
  );

export const agreedPage = (title: string) =>
  demonstrationPage(title, '<p>已同意。请回到 Orvane。</p>');
