/**
 * Seals the status token of a deletion, by which the person can follow the deletion after their sessions have ended.
 *
 * The answer to the commit carries the token. The server keeps it sealed for a minute, in case that answer gets lost.
 */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'

const TAG_BYTES = 16

export function createStatusTokenSeal(sealKey: Uint8Array) {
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
