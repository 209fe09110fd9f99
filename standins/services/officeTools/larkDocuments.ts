import type { DocumentCommands } from './contract.ts';

export const runLarkDocuments: DocumentCommands = ({ args }) => {
  throw new Error(`unknown command: ${args.join(' ')}`);
};
