import { doubles } from './doubles.ts';
import { settingsOf, startDouble } from './services.ts';

const running = await Promise.all(doubles.map(async (create) => startDouble(await create())));
console.log('These services are played here. Connect them under 应用 (Apps) → 连接器:');
for (const { double } of running) {
  if (double.credentials) console.log(`- ${double.credentials}`);
}
process.send?.(settingsOf(running));
// Whoever started this program is gone.
process.once('disconnect', () => process.exit(0));
