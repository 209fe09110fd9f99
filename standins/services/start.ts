import { doubles } from './doubles.ts';
import { originMapOf, startDouble } from './services.ts';

const running = await Promise.all(doubles.map((create) => startDouble(create())));
for (const { double } of running) {
  if (double.credentials) console.log(`${double.origin} is played here: ${double.credentials}`);
}
process.send?.({ originMap: originMapOf(running) });
// Whoever started this program is gone.
process.once('disconnect', () => process.exit(0));
