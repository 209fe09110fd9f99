/** The three command-line tools that the makers of online offices publish. */
export const officeTools = {
  feishu: {
    executable: 'lark-cli.exe',
    maker: '飞书',
    origin: 'https://accounts.feishu.cn',
    profileVariable: 'LARKSUITE_CLI_CONFIG_DIR',
  },
  kdocs: {
    executable: 'kdocs-cli.exe',
    maker: '金山文档',
    origin: 'https://account.kdocs.cn',
    profileVariable: undefined,
  },
  wps365: {
    executable: 'wps365-cli.exe',
    maker: 'WPS 365',
    origin: 'https://openapi.wps.cn',
    profileVariable: 'WPS365_CONFIG_DIR',
  },
} as const;

export type OfficeToolName = keyof typeof officeTools;

/** One start of a tool. */
export interface OfficeToolRun {
  args: readonly string[];
  /** Kept between the runs, for all accounts of the computer. */
  folder: string;
}

/** Answers what the tool prints. What it throws goes to the error output, with exit code 1. */
export type DocumentCommands = (run: OfficeToolRun) => string | Promise<string>;
