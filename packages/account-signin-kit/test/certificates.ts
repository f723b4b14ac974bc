/*
 * Makes throwaway certificates for TLS tests: each call creates a fresh self-signed root, and the
 * returned function signs a certificate for the given host names with that root's key. The root's
 * key stays inside the closure, while its certificate goes out with each issued one as `ca`. The
 * metadata polyfill is imported first, since the certificate library needs it while loading.
 */
import 'reflect-metadata'
import {
  BasicConstraintsExtension,
  PemConverter,
  SubjectAlternativeNameExtension,
  X509CertificateGenerator,
} from '@peculiar/x509'

const ALGORITHM = { name: 'ECDSA', namedCurve: 'P-256', hash: 'SHA-256' }
/**
 * Starts a minute in the past, so that a peer whose clock lags slightly still accepts the
 * certificates.
 */
const VALID = { notBefore: new Date(Date.now() - 60_000), notAfter: new Date(Date.now() + 24 * 60 * 60_000) }

/** A certificate authority of the test's own. */
export async function createCertificateAuthority() {
  const keys = await crypto.subtle.generateKey(ALGORITHM, true, ['sign', 'verify'])
  const root = await X509CertificateGenerator.createSelfSigned({
    ...VALID,
    name: 'CN=Authority of the tests',
    keys,
    extensions: [new BasicConstraintsExtension(true, undefined, true)],
  })

  /** A certificate and its key for these host names, as PEM. */
  async function issue(...hosts: string[]) {
    const { publicKey, privateKey } = await crypto.subtle.generateKey(ALGORITHM, true, ['sign', 'verify'])
    // The issuer must equal the root's subject, or the chain can't be built.
    const certificate = await X509CertificateGenerator.create({
      ...VALID,
      subject: `CN=${hosts[0]}`,
      issuer: root.subject,
      publicKey,
      signingKey: keys.privateKey,
      extensions: [new SubjectAlternativeNameExtension(hosts.map((value) => ({ type: 'dns' as const, value })))],
    })
    const key = PemConverter.encode(await crypto.subtle.exportKey('pkcs8', privateKey), 'PRIVATE KEY')
    return { cert: certificate.toString('pem'), key, ca: root.toString('pem') }
  }

  return { issue }
}
