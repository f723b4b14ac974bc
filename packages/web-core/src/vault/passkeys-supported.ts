/** Stands alone, so that a page can ask without the ciphers that an unlock with a passkey needs. */
export function passkeysSupported(): boolean {
  return typeof globalThis.PublicKeyCredential === 'function' && Boolean(globalThis.navigator?.credentials)
}
