/**
 * The TLS session with the owner's PC, through the relay.
 *
 * The PC's certificate is made for one ticket and signed by nobody. It is trusted because its public key is the one that
 * the ticket names, and for no other reason. Whoever holds another key, the relay among them, gets no byte of a request.
 */
import { createHash, timingSafeEqual, type X509Certificate } from 'node:crypto'
import type { Duplex } from 'node:stream'
import { connect, type TLSSocket } from 'node:tls'

/** Somebody else answered in the place of the owner's PC. */
export class PinMismatch extends Error {
  override name = 'PinMismatch'

  constructor() {
    super("the owner's PC did not present the key named in the ticket")
  }
}

export class TlsRefused extends Error {
  override name = 'TlsRefused'

  constructor(message = "could not establish a secure session with the owner's PC") {
    super(message)
  }
}

/** Returns the session once the PC has shown the key. If it fails, session and stream are both ended. */
export function connectPinned(stream: Duplex, pin: Uint8Array, { timeoutMs = 15_000 } = {}): Promise<TLSSocket> {
  return new Promise((resolve, reject) => {
    const session = connect({
      socket: stream,
      minVersion: 'TLSv1.3',
      ALPNProtocols: ['http/1.1'],
      // The pin takes the place of both the chain and the name.
      rejectUnauthorized: false,
    })

    const timer = setTimeout(() => fail(new TlsRefused("the owner's PC did not answer in time")), timeoutMs)
    const closed = () => fail(stream.errored ?? new TlsRefused())

    function fail(error: Error) {
      clearTimeout(timer)
      session.destroy()
      stream.destroy()
      reject(error)
    }

    session.on('error', () => {}) // 'close' follows
    session.once('close', closed)
    session.once('secureConnect', () => {
      const certificate = session.getPeerX509Certificate()
      const key = certificate && spkiSha256(certificate)
      if (key?.length !== pin.length || !timingSafeEqual(key, pin)) return fail(new PinMismatch())
      clearTimeout(timer)
      session.off('close', closed)
      resolve(session)
    })
  })
}

/** Returns the SHA-256 of the certificate's public key, in DER form with its algorithm. */
export function spkiSha256(certificate: X509Certificate): Buffer {
  return createHash('sha256')
    .update(certificate.publicKey.export({ type: 'spki', format: 'der' }))
    .digest()
}
