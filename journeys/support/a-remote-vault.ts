/*
 * Starts a vault with a second listening address for a relay, and prepares the settings with which
 * a relay can call it. One issued certificate serves the vault's listener, the relay's own TLS and
 * the relay's client side, so one CA file is enough to check them all. The files go into the
 * caller's folder, and the vault stops when the test finishes.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { aCertificateAuthority } from '../../apps/server/test/certificates.ts'
import { freePort } from '../../apps/server/test/free-port.ts'
import { startVault } from './running-vault.ts'

/** A vault server that others can reach, and that a relay may ask. Both have their certificate from one authority. */
export async function aRemoteVault(folder: string) {
  const authority = await aCertificateAuthority()
  // The IP name covers the address in `TAVRA_RELAY_VAULT`. The DNS name has to equal the one in
  // `ORVANE_TAVRA_RELAY_VERIFY_IDENTITY`.
  const identity = await authority.issue({ type: 'ip', value: '127.0.0.1' }, { type: 'dns', value: 'relay.example' })
  const [cert, key, ca] = (['cert', 'key', 'ca'] as const).map((name) => {
    const file = join(folder, name)
    writeFileSync(file, identity[name])
    return file
  }) as [string, string, string]
  // The port is picked before the start because the vault's listener and the relay's URL must name
  // the same address.
  const askedAt = `127.0.0.1:${await freePort()}`
  const vault = await startVault({
    TAVRA_CLOUD_TICKETS: '1',
    ORVANE_TAVRA_RELAY_VERIFY_LISTEN: askedAt,
    ORVANE_TAVRA_RELAY_VERIFY_TLS_CERT_FILE: cert,
    ORVANE_TAVRA_RELAY_VERIFY_TLS_KEY_FILE: key,
    ORVANE_TAVRA_RELAY_VERIFY_CA_FILE: ca,
    ORVANE_TAVRA_RELAY_VERIFY_IDENTITY: 'DNS:relay.example',
  })
  onTestFinished(vault.stop)
  const relaySettings = {
    TAVRA_RELAY_TLS_CERT_FILE: cert,
    TAVRA_RELAY_TLS_KEY_FILE: key,
    TAVRA_RELAY_VAULT: `https://${askedAt}`,
    TAVRA_RELAY_VAULT_CA_FILE: ca,
    TAVRA_RELAY_CLIENT_CERT_FILE: cert,
    TAVRA_RELAY_CLIENT_KEY_FILE: key,
  }
  return { ...vault, relaySettings, authority: { file: ca, pem: identity.ca } }
}
