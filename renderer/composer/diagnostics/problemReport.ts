/*
 * Gets the diagnostics of a session and either saves them as a file or opens a new issue with a
 * few of their fields filled in. The file carries the full report. The issue starts from the
 * summary, which is cut down to the schema below before it is put into the address. Failures of
 * either path reach the caller, which tells the user.
 */
import { desktopBridge } from '../../agent/bridge.ts';
import { optionalText, textList, z } from '../../agent/records/zod.ts';
import { getDiagnostics } from '../../agent/session/diagnostics.ts';
import { download } from '../../shell/files/download.ts';
import { projectLinks } from '../../shell/projectLinks.ts';

/** All that may stand in the address of a public page. */
const summaryReport = z.object({
  system: z.object({
    os: z.string(),
    os_version: z.string(),
    architecture: z.string(),
    app_version: z.string(),
    enabled_extensions: textList.default([]),
    provider: optionalText,
    model: optionalText,
  }),
});

function issueBody(system: z.infer<typeof summaryReport>['system']): string {
  // Joins only what is known: provider "p" without a model gives "p" and no dangling dash. When
  // both are missing, the empty result makes the template show its example.
  const model = [system.provider, system.model].filter(Boolean).join(' - ');
  const extensions = system.enabled_extensions.join(', ');
  const sections = [
    `**Describe the bug**

Please check the [common issues](${projectLinks.troubleshooting}) first.
If you can, attach the **diagnostics JSON report** ([how to capture it](${projectLinks.diagnostics})).

A clear and concise description of what the bug is.`,
    `**To Reproduce**

1. Go to '...'
2. Click on '...'
3. Scroll down to '...'
4. See the error`,
    '**Expected behavior**\n\nWhat you expected to happen.',
    '**Screenshots**\n\nIf they help to explain the problem.',
    `**Please provide the following information**

- **OS & Arch:** ${system.os} ${system.os_version} ${system.architecture}
- **Interface:** UI
- **Version:** ${system.app_version}
- **Extensions enabled:** ${extensions || '[e.g. Computer Controller, Figma]'}
- **Provider & Model:** ${model || '[e.g. Google – gemini-1.5-pro]'}`,
    '**Additional context**\n\nAdd any other context about the problem here.',
  ];
  return sections.join('\n\n---\n\n');
}

export async function openBugReport(sessionId: string): Promise<void> {
  // Parsing drops every field that the schema does not name and throws when a required one is
  // missing, so no half-filled issue is opened.
  const { system } = summaryReport.parse(await getDiagnostics(sessionId, 'summary'));
  const fields = { template: 'bug_report.md', body: issueBody(system), labels: 'bug' };
  // `URLSearchParams` escapes the line breaks, `&` and `#` of the body, which would otherwise
  // break the address apart.
  await desktopBridge.openExternal(`${projectLinks.newIssue}?${new URLSearchParams(fields)}`);
}

export async function downloadDiagnostics(sessionId: string): Promise<void> {
  // Indented by two spaces and ended with a line break, so that the file can be read as text.
  const text = `${JSON.stringify(await getDiagnostics(sessionId, 'full'), null, 2)}\n`;
  download(new File([text], `diagnostics_${sessionId}.json`, { type: 'application/json' }));
}
