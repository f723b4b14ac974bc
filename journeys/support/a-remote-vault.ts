import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { aCertificateAuthority } from '../../apps/server/test/certificates.ts'
import { freePort } from '../../apps/server/test/free-port.ts'
import { startVault } from './running-vault.ts'

/** A vault server that others can reach, and that a relay may ask. */
export async function aRemoteVault(folder: string) {
  const authority = await aCertificateAuthority()
  const { cert, key, ca } = await authority.issue({ type: 'ip', value: '127.0.0.1' })
  const files = Object.entries({ CERT: cert, KEY: key }).map(([name, content]) => {
    const file = join(folder, name)
    writeFileSync(file, content)
    return [`ORVANE_TAVRA_RELAY_VERIFY_TLS_${name}_FILE`, file]
  })
  writeFileSync(join(folder, 'ca'), ca)
  const vault = await startVault({
    ...Object.fromEntries(files),
    ORVANE_TAVRA_RELAY_VERIFY_CA_FILE: join(folder, 'ca'),
    ORVANE_TAVRA_RELAY_VERIFY_LISTEN: `127.0.0.1:${await freePort()}`,
    ORVANE_TAVRA_RELAY_VERIFY_IDENTITY: 'DNS:relay.example',
    TAVRA_CLOUD_TICKETS: '1',
  })
  onTestFinished(vault.stop)
  return vault
}
