/**
 * With what this computer proves itself to the agent of one ticket: a key of its own, and a certificate for it.
 *
 * The agent trusts the key alone, whose digest stands in the ticket. So the certificate says nothing about the owner, and is
 * the same for every ticket but for its key, its number and its time. The key is in no file and in no text.
 */
import { createHash, randomBytes } from 'node:crypto'
import { createSecureContext, type SecureContext } from 'node:tls'
import { encodePrivateKeyPem, pemByteLength } from './private-key-pem.ts'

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
  /** Returns a buffer for the key, which is wiped before this is done. */
  allocate?: (length: number) => Uint8Array
}

const ALGORITHM = { name: 'ECDSA', namedCurve: 'P-256', hash: 'SHA-256' }
const MIN_VALIDITY_MS = 1000
const MAX_VALIDITY_MS = 31 * 86_400_000
/** The agent's clock may be slow. */
const CLOCK_SLACK_MS = 60_000

export async function createTicketTls(options: TicketTlsOptions): Promise<TicketTls> {
  const { now = Date.now(), validityMs, allocate = Buffer.alloc } = options
  const isValid = Number.isSafeInteger(validityMs) && validityMs >= MIN_VALIDITY_MS && validityMs <= MAX_VALIDITY_MS
  if (!isValid) throw new RangeError('invalid ticket lifetime')

  const keys = await newKeys()
  const certificatePem = await selfSignedCertificate(keys, now - CLOCK_SLACK_MS, now + validityMs)
  const spki = await crypto.subtle.exportKey('spki', keys.publicKey)
  let secureContext: SecureContext | null = await secureContextOf(keys.privateKey, certificatePem, allocate)

  return Object.freeze({
    certificatePem,
    spkiSha256: createHash('sha256').update(Buffer.from(spki)).digest('hex'),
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

function newKeys() {
  return crypto.subtle.generateKey(ALGORITHM, true, ['sign', 'verify'])
}

async function secureContextOf(key: CryptoKey, cert: string, allocate: (length: number) => Uint8Array) {
  const der = new Uint8Array(await crypto.subtle.exportKey('pkcs8', key))
  const pem = allocate(pemByteLength(der.length))
  try {
    encodePrivateKeyPem(der, pem)
    // Makes a copy of the key that nobody can read back.
    return createSecureContext({ key: Buffer.from(pem.buffer, pem.byteOffset, pem.length), cert, ...TLS_1_3 })
  } finally {
    der.fill(0)
    pem.fill(0)
  }
}

const TLS_1_3 = { minVersion: 'TLSv1.3', maxVersion: 'TLSv1.3' } as const

async function selfSignedCertificate(
  keys: Awaited<ReturnType<typeof newKeys>>,
  notBefore: number,
  notAfter: number,
): Promise<string> {
  // Needed only by owners who make tickets, and slow to load.
  await import('reflect-metadata')
  const x509 = await import('@peculiar/x509')
  const certificate = await x509.X509CertificateGenerator.createSelfSigned({
    serialNumber: serialNumber(randomBytes(16)),
    name: 'CN=tavra-cloud-ticket',
    notBefore: new Date(notBefore),
    notAfter: new Date(notAfter),
    keys,
    signingAlgorithm: ALGORITHM,
    extensions: [
      new x509.BasicConstraintsExtension(false, undefined, true),
      new x509.KeyUsagesExtension(x509.KeyUsageFlags.digitalSignature, true),
      new x509.ExtendedKeyUsageExtension([x509.ExtendedKeyUsage.serverAuth]),
    ],
  })
  return certificate.toString('pem')
}

/** Returns 16 bytes as a number in hex. With its first bit set it would be a negative one, which certificates can't have. */
export function serialNumber(bytes: Uint8Array): string {
  return Buffer.from(bytes)
    .toString('hex')
    .replace(/^[89a-f]/, '1')
}
