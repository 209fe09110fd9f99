import type { JsonObject } from '../../../../shared/jsonObject.ts';
import type { OfficeCliId } from '../officeConnectors.ts';
import type { OfficeTool } from '../officeTool.ts';
import type { LocalFileUpload } from './operationConsent.ts';

/** The document tools of these are commands of their makers' programs. */
export type CliConnectorId = Exclude<OfficeCliId, 'wps365'>;

export interface CliRunner {
  /** Runs the connector's program for the calling owner, by default in the owner's own folder. */
  run: (args: readonly string[], folder?: string) => Promise<string>;
  /** Throws once another account has signed in. */
  assertActive: () => void;
}

/** A call whose parameters have been checked; it runs when the user has agreed to it. */
export type PreparedCall = (upload: LocalFileUpload | undefined) => Promise<unknown>;

export interface CliConnector {
  /** One tool for each row of the command table. */
  commandTools: () => OfficeTool[];
  readUsage: (command: string, runner: CliRunner) => Promise<string>;
  /** Makes sure that all is known that the check of a command's parameters needs. */
  learn: (command: string, runner: CliRunner) => Promise<void>;
  prepare: (command: string, parameters: JsonObject, runner: CliRunner) => PreparedCall;
  insertImageTool: OfficeTool;
  prepareImage: (parameters: JsonObject, runner: CliRunner) => PreparedCall;
}

const forPictures = /media-insert|images\.insert|float-image|set-image|media-upload/;

export const describeCommand = (command: string, description: string) =>
  `${forPictures.test(command) ? '图片插图 · ' : ''}${description}（参数见 app_help）`;
