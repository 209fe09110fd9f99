import { doubles } from './doubles.ts';
import { settingsOf, startDouble } from './services.ts';

const running = await Promise.all(doubles.map(async (create) => startDouble(await create())));
for (const { double } of running) {
  if (double.credentials) console.log(`${double.origin} is played here: ${double.credentials}`);
}
process.send?.(settingsOf(running));
// Whoever started this program is gone.
process.once('disconnect', () => process.exit(0));
