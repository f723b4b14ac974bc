/** AES-256-GCM ciphertext whose associated data says what it is and where it belongs. */
export interface Envelope {
  version: 1
  algorithm: 1
  /** 12 bytes in padded base64. */
  nonce: string
  /** The ciphertext and its 16-byte tag in padded base64. */
  ciphertext: string
}
