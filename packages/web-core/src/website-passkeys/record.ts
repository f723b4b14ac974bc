/** Website passkeys as a login item keeps them in its `passkeys`. Screens need no more than this file. */

/** ECDSA on P-256 with SHA-256, by its number in COSE. */
export const ES256 = -7

export interface WebsitePasskey {
  credentialId: string
  rpId: string
  userHandle: string
  userName: string
  userDisplayName: string
  algorithm: typeof ES256
  /** PKCS#8 in base64url. */
  privateKey: string
  /** SubjectPublicKeyInfo in base64url. */
  publicKey: string
  signCount: 0
  createdAt: string
}

/** All that may be shown of a passkey. */
export function publicPasskeyView(record?: WebsitePasskey | null): Partial<Omit<WebsitePasskey, 'privateKey'>> {
  const { privateKey, ...view }: Partial<WebsitePasskey> = record ?? {}
  return view
}
