/**
 * With what this computer proves itself to the agent of one ticket: a key of its own, and a certificate for it.
 *
 * The agent trusts the key alone, whose digest stands in the ticket. So the certificate says nothing about the owner, and is
 * the same for every ticket but for its key, its number and its time. The key is in no file and in no text.
 */
import { createHash, generateKeyPair, randomBytes, sign } from 'node:crypto'
import { createSecureContext, type SecureContext } from 'node:tls'
import { promisify } from 'node:util'
import { encodePrivateKeyPem, pemByteLength } from './private-key-pem.ts'
import { selfSignedCertificate } from './self-signed-certificate.ts'

export interface TicketTls {
  /** Null once it was destroyed. */
  readonly secureContext: SecureContext | null
  readonly certificatePem: string
  /** The SHA-256 of the public key, as DER SubjectPublicKeyInfo, in lowercase hex. */
  readonly spkiSha256: string
  readonly destroyed: boolean
  destroy(): void
}

interface TicketTlsOptions {
  now?: number
  validityMs: number
  /** Returns a buffer for the key. It's wiped before the promise completes. */
  allocate?: (length: number) => Buffer
}

const MIN_VALIDITY_MS = 1000
const MAX_VALIDITY_MS = 31 * 86_400_000
/** The agent's clock may be slow. */
const CLOCK_SLACK_MS = 60_000

export async function createTicketTls(options: TicketTlsOptions): Promise<TicketTls> {
  const { now = Date.now(), validityMs, allocate = Buffer.alloc } = options
  const isValid = Number.isSafeInteger(validityMs) && validityMs >= MIN_VALIDITY_MS && validityMs <= MAX_VALIDITY_MS
  if (!isValid) throw new RangeError('invalid ticket lifetime')

  const { publicKey: spki, privateKey: key } = await promisify(generateKeyPair)('ec', {
    namedCurve: 'P-256',
    publicKeyEncoding: { type: 'spki', format: 'der' },
    privateKeyEncoding: { type: 'pkcs8', format: 'der' },
  })
  const pem = allocate(pemByteLength(key.length))
  try {
    const certificatePem = selfSignedCertificate({
      serialNumber: serialNumber(randomBytes(16)),
      notBefore: new Date(now - CLOCK_SLACK_MS),
      notAfter: new Date(now + validityMs),
      spki,
      sign: (bytes) => sign('sha256', bytes, { key, type: 'pkcs8', format: 'der' }),
    })
    encodePrivateKeyPem(key, pem)
    // It keeps a copy of the key that can't be read back.
    const secureContext = createSecureContext({
      key: pem,
      cert: certificatePem,
      minVersion: 'TLSv1.3',
      maxVersion: 'TLSv1.3',
    })
    return ticketTls(secureContext, certificatePem, createHash('sha256').update(spki).digest('hex'))
  } finally {
    key.fill(0)
    pem.fill(0)
  }
}

function ticketTls(context: SecureContext, certificatePem: string, spkiSha256: string): TicketTls {
  let secureContext: SecureContext | null = context
  return Object.freeze({
    certificatePem,
    spkiSha256,
    get secureContext() {
      return secureContext
    },
    get destroyed() {
      return secureContext === null
    },
    destroy() {
      secureContext = null
    },
  })
}

/** Returns 16 bytes as a number in hex. With its first bit set it would be a negative one, which certificates can't have. */
export function serialNumber(bytes: Uint8Array): string {
  return Buffer.from(bytes)
    .toString('hex')
    .replace(/^[89a-f]/, '1')
}
