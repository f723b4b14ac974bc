/**
 * The capability to read how a deletion goes: a token for whoever asked for it, since their sessions may be gone.
 *
 * It is handed out with the answer. In case that gets lost, the token is kept for a minute, sealed.
 */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'

const TAG_BYTES = 16

export function createCapabilitySeal(sealKey: Uint8Array) {
  if (sealKey?.length !== 32) throw new TypeError('sealKey must be 32 bytes')

  function close(token: string): string {
    const nonce = randomBytes(12)
    const cipher = createCipheriv('aes-256-gcm', sealKey, nonce)
    const ciphertext = Buffer.concat([cipher.update(token, 'utf8'), cipher.final()])
    return [nonce, cipher.getAuthTag(), ciphertext].map((part) => part.toString('base64url')).join('.')
  }

  function open(sealed: string): string {
    const parts = sealed.split('.').map((part) => Buffer.from(part, 'base64url'))
    const [nonce, tag, ciphertext] = parts as [Buffer, Buffer, Buffer]
    const decipher = createDecipheriv('aes-256-gcm', sealKey, nonce, { authTagLength: TAG_BYTES }).setAuthTag(tag)
    return decipher.update(ciphertext, undefined, 'utf8') + decipher.final('utf8')
  }

  return { close, open }
}
