import { runInThisContext } from 'node:vm';
import * as electron from 'electron';

/** A core without a will of its own: it runs the functions that the test sends as source text. */
electron.protocol.registerSchemesAsPrivileged([
  { scheme: 'ov-media', privileges: { standard: true, secure: true, stream: true } },
]);

interface Order {
  id: number;
  source: string;
  args: unknown[];
}

process.on('message', async ({ id, source, args }: Order) => {
  try {
    const result = await runInThisContext(`(${source})`)(electron, ...args);
    process.send?.({ id, result });
  } catch (error) {
    process.send?.({ id, error: String(error) });
  }
});
process.on('disconnect', () => process.exit());
