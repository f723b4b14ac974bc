/** The platform's cryptography, which a page has only when it was loaded over HTTPS or from the device itself. */
export function subtleCrypto(): SubtleCrypto {
  const subtle = globalThis.crypto?.subtle
  if (!subtle) throw new Error('WebCrypto is required')
  return subtle
}
