/**
 * The certificate of a ticket's key, as RFC 5280 describes it. Node makes none.
 *
 * It's written here in full, since it is always the same but for four fields. A library for certificates of every kind would
 * hold up the main process for a tenth of a second when it's loaded.
 */

export interface CertificateFields {
  /** In hex. */
  serialNumber: string
  notBefore: Date
  notAfter: Date
  /** The public key as DER SubjectPublicKeyInfo. */
  spki: Buffer
  /** Signs with ECDSA and SHA-256. */
  sign(bytes: Buffer): Buffer
}

/** Returns a value in DER: its type, its length, and what is in it. */
function der(tag: number, ...content: Buffer[]): Buffer {
  const value = Buffer.concat(content)
  const { length } = value
  const size = length < 0x80 ? [length] : length < 0x100 ? [0x81, length] : [0x82, length >> 8, length & 0xff]
  return Buffer.concat([Buffer.of(tag, ...size), value])
}

const sequence = (...content: Buffer[]) => der(0x30, ...content)
/** Takes a number in hex. Leading zeros that its sign doesn't need aren't allowed. */
const integer = (hex: string) => der(0x02, Buffer.from(hex.replace(/^(00(?=[0-7]))+/, ''), 'hex'))
const id = (hex: string) => der(0x06, Buffer.from(hex, 'hex'))
const bits = (unused: number, value: Buffer) => der(0x03, Buffer.of(unused), value)
/** With a year of two digits, which is right until 2049. */
const time = (date: Date) => der(0x17, Buffer.from(`${date.toISOString().slice(2, 19).replace(/\D/g, '')}Z`))
const extension = (name: string, value: Buffer) => sequence(id(name), der(0x04, value))
const criticalExtension = (name: string, value: Buffer) =>
  sequence(id(name), der(0x01, Buffer.of(0xff)), der(0x04, value))

const VERSION_3 = der(0xa0, integer('02'))
const ECDSA_WITH_SHA_256 = sequence(id('2a8648ce3d040302'))
const NAME = sequence(der(0x31, sequence(id('550403'), der(0x0c, Buffer.from('tavra-cloud-ticket')))))
const EXTENSIONS = der(
  0xa3,
  sequence(
    // Basic constraints: it issues no other certificates.
    criticalExtension('551d13', sequence()),
    // Key usage: digital signatures.
    criticalExtension('551d0f', bits(7, Buffer.of(0x80))),
    // Extended key usage: a TLS server.
    extension('551d25', sequence(id('2b06010505070301'))),
  ),
)

export function selfSignedCertificate({ serialNumber, notBefore, notAfter, spki, sign }: CertificateFields): string {
  const content = sequence(
    VERSION_3,
    integer(serialNumber),
    ECDSA_WITH_SHA_256,
    NAME,
    sequence(time(notBefore), time(notAfter)),
    NAME,
    spki,
    EXTENSIONS,
  )
  const certificate = sequence(content, ECDSA_WITH_SHA_256, bits(0, sign(content)))
  const lines = certificate.toString('base64').match(/.{1,64}/g)!
  return ['-----BEGIN CERTIFICATE-----', ...lines, '-----END CERTIFICATE-----', ''].join('\n')
}
