/** Makes certificates like those of an operator: one authority, and the certificates that it issues. */
import 'reflect-metadata'
import {
  BasicConstraintsExtension,
  type JsonGeneralName,
  PemConverter,
  SubjectAlternativeNameExtension,
  X509CertificateGenerator,
} from '@peculiar/x509'

const ALGORITHM = { name: 'ECDSA', namedCurve: 'P-256', hash: 'SHA-256' }

/** PEM texts, as Node's TLS takes them. */
export interface Identity {
  cert: string
  key: string
  ca: string
}

export async function aCertificateAuthority() {
  const validity = { notBefore: new Date(Date.now() - 60_000), notAfter: new Date(Date.now() + 60 * 60_000) }
  const keys = await newKeys()
  const authority = await X509CertificateGenerator.createSelfSigned({
    name: 'CN=Authority of the tests',
    keys,
    signingAlgorithm: ALGORITHM,
    extensions: [new BasicConstraintsExtension(true)],
    ...validity,
  })

  /** A key and a certificate for these names. */
  const issue = (...names: JsonGeneralName[]) => issueTo('Holder', ...names)

  /** The same, with the common name of its holder. */
  async function issueTo(commonName: string, ...names: JsonGeneralName[]): Promise<Identity> {
    const { publicKey, privateKey } = await newKeys()
    const certificate = await X509CertificateGenerator.create({
      subject: [{ CN: [commonName] }],
      issuer: authority.subject,
      publicKey,
      signingKey: keys.privateKey,
      signingAlgorithm: ALGORITHM,
      extensions: names.length > 0 ? [new SubjectAlternativeNameExtension(names)] : [],
      ...validity,
    })
    const key = PemConverter.encode(await crypto.subtle.exportKey('pkcs8', privateKey), PemConverter.PrivateKeyTag)
    return { cert: certificate.toString('pem'), key, ca: authority.toString('pem') }
  }

  return { issue, issueTo }
}

function newKeys() {
  return crypto.subtle.generateKey(ALGORITHM, true, ['sign', 'verify'])
}
