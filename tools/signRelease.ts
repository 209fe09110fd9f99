// Signs an archive that is published for updates: `node tools/run.mjs signRelease <archive>
// <version> <private key>`. Publish the file that this writes beside the archive; every file that the
// feed of a release names needs one. A key is made by `openssl genpkey -algorithm ed25519`, its public
// half by `openssl pkey -pubout`.
import { readFileSync, writeFileSync } from 'node:fs';
import { signArchive } from '../main/updates/releaseSignature.ts';

const [archive, version, keyFile] = process.argv.slice(2);
if (!archive || !version || !keyFile) {
  console.error('Name the archive, its version (such as 1.2.3) and the file of the private key.');
  process.exit(1);
}
const signature = await signArchive(archive, version, readFileSync(keyFile, 'utf8'));
writeFileSync(`${archive}.sig`, signature);
console.log(`Signed: ${archive}.sig`);
