/** Bare calls of the platform and of the HPKE library: the floor for what the owner's device does with its keys. */
import { Aes256Gcm, CipherSuite, DhkemP256HkdfSha256, HkdfSha256 } from '@hpke/core'

const { subtle } = crypto
const ECDSA = { name: 'ECDSA', namedCurve: 'P-256', hash: 'SHA-256' }
const suite = new CipherSuite({ kem: new DhkemP256HkdfSha256(), kdf: new HkdfSha256(), aead: new Aes256Gcm() })

const text = new Uint8Array(300)
const recipient = await suite.kem.generateKeyPair()
const signer = await subtle.generateKey(ECDSA, false, ['sign'])

/** Seals as many envelopes. Opening one takes as long. */
export async function sealBare(envelopes: number) {
  for (let count = 0; count < envelopes; count++) {
    const key = await subtle.importKey('raw', new Uint8Array(32), 'AES-GCM', false, ['encrypt'])
    await subtle.encrypt({ name: 'AES-GCM', iv: crypto.getRandomValues(new Uint8Array(12)) }, key, text)
  }
}

/** Opens an item's key, seals it to somebody's public key, and signs that. */
export async function shareBare() {
  await sealBare(1)
  await suite.seal({ recipientPublicKey: recipient.publicKey }, new Uint8Array(32))
  await subtle.sign(ECDSA, signer.privateKey, text)
}
