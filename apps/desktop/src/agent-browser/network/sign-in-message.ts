/** What sites tell one another when somebody signs in at one of them for the other. Their pages post it by themselves. */

// biome-ignore format: a list of names
const FIELDS = [
  'SAMLRequest', 'SAMLResponse', 'RelayState', 'SigAlg', 'Signature',
  'wa', 'wresult', 'wctx',
  'id_token', 'code', 'state', 'session_state', 'iss', 'scope', 'access_token', 'token_type', 'expires_in', 'client_info',
]
const CERTAIN = ['SAMLRequest', 'SAMLResponse', 'wresult', 'id_token']

/**
 * Whether a form with these fields does nothing but sign in. After Tavra's own sign-in, a `code` and a `state` are enough:
 * elsewhere they could stand for an address.
 */
export function isSignInMessage(fields: readonly string[] | undefined, isAfterSignIn = false): boolean {
  if (!fields?.every((name) => FIELDS.includes(name))) return false
  return (
    CERTAIN.some((name) => fields.includes(name)) ||
    (isAfterSignIn && fields.includes('code') && fields.includes('state'))
  )
}
