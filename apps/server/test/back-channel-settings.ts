import { randomBytes } from 'node:crypto'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Identity } from './certificates.ts'

/**
 * The settings of a server with an accounts site and a back channel, to which Mirel's backend may connect. The files
 * that they name are written into `folder`.
 */
export function backChannelSettings(folder: string, port: number, { cert, key, ca }: Identity) {
  const file = (name: string, content: string | Buffer) => {
    const path = join(folder, name)
    writeFileSync(path, content)
    return path
  }
  return {
    ORVANE_TAVRA_ACCOUNTS_ORIGIN: 'https://accounts.example',
    ORVANE_TAVRA_V1_CSRF_KEY_FILE: file('csrf', randomBytes(32)),
    ORVANE_TAVRA_BACKCHANNEL_LISTEN: `127.0.0.1:${port}`,
    ORVANE_TAVRA_BACKCHANNEL_TLS_CERT_FILE: file('cert', cert),
    ORVANE_TAVRA_BACKCHANNEL_TLS_KEY_FILE: file('key', key),
    ORVANE_TAVRA_BACKCHANNEL_CA_FILE: file('ca', ca),
    ORVANE_TAVRA_BACKCHANNEL_MIREL_IDENTITY: 'DNS:mirel.example',
    ORVANE_TAVRA_MIREL_REDIRECT_URI: 'https://mirel.example/auth/callback',
  }
}
