import { hash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import JSZip from 'jszip';
import type { Double, ServiceRequest } from '../contract.ts';
import { agreedPage, agreementPage, demonstrationPage } from '../pages.ts';
import { type OfficeToolName, officeTools } from './contract.ts';

export interface OfficeToolCall {
  tool: OfficeToolName;
  args: string[];
  pid: number;
  /** The names of all variables that it could see. */
  variables: string[];
}

export interface OfficeToolDouble extends Double {
  /** Every start of the tool, oldest first. */
  calls: () => OfficeToolCall[];
}

const guides: Record<OfficeToolName, string> = {
  feishu: '飞书: 在浏览器先后打开的两个页面上点「同意」',
  kdocs: 'WPS（金山文档个人账号）: 点「重新打开授权页」，在页面上点「同意」',
  wps365: 'WPS（WPS 365 企业账号）: 点「重新打开授权页」，在页面上点「同意」，共两次',
};

const program = join(import.meta.dirname, 'program.ts');
const quote = (text: string) => `'${text.replaceAll("'", "'\\''")}'`;

/**
 * The first line makes it look like a program for Windows, and it starts on other systems. The same
 * folder always gives the same bytes, so that a restart finds the tool installed.
 */
function pack(tool: OfficeToolName, folder: string): Promise<Buffer> {
  const words = [process.execPath, program, folder, tool].map(quote);
  const script = `MZ=1\nexec ${words.join(' ')} "$@"\n`;
  const zip = new JSZip();
  zip.file(officeTools[tool].executable, script, { date: new Date('2026-01-01T00:00:00Z') });
  return zip.generateAsync({ type: 'nodebuffer' });
}

/** A maker's site: the tool to download, and the pages on which the user agrees to its login. */
export async function createOfficeTool(
  tool: OfficeToolName,
  folder: string,
): Promise<OfficeToolDouble> {
  const { origin, maker } = officeTools[tool];
  const agreed = join(folder, 'agreed');
  mkdirSync(agreed, { recursive: true });
  const archive = await pack(tool, folder);

  function answerAgreement({ method, query }: ServiceRequest) {
    const code = query.get('code') ?? '';
    if (!/^[0-9a-f]{16}$/.test(code)) {
      return { status: 400, ...demonstrationPage(maker, '<p>链接无效。</p>') };
    }
    if (method !== 'POST') return agreementPage(`${maker}授权`, '允许 Orvane 的命令行工具登录？');
    writeFileSync(join(agreed, code), '');
    return agreedPage(`${maker}授权`);
  }

  return {
    origin,
    credentials: guides[tool],
    settings: {
      [`ORVANE_${tool.toUpperCase()}_CLI`]: `${origin}/cli.zip#${hash('sha256', archive)}`,
    },
    calls: () => {
      const file = join(folder, 'calls');
      const lines = existsSync(file) ? readFileSync(file, 'utf8').split('\n') : [];
      return lines
        .filter(Boolean)
        .map((line) => JSON.parse(line) as OfficeToolCall)
        .filter((call) => call.tool === tool);
    },
    answer: (request) => {
      if (request.path === '/cli.zip') return { body: archive };
      if (request.path === '/auth/device') return answerAgreement(request);
      return demonstrationPage(maker, '<p>这里只有授权页。</p>');
    },
  };
}
