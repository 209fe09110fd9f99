import type { DocumentCommands } from './contract.ts';

export const runKdocsDocuments: DocumentCommands = ({ args }) => {
  throw new Error(`unknown command: ${args.join(' ')}`);
};
