import type { Provider } from './provider-context.ts'

/** What a relying party with these scopes learns about the person's email address. */
export function emailClaims({ emailOf }: Provider, accountId: string, scope: string) {
  const identity = scope.split(' ').includes('email') ? emailOf(accountId) : null
  return identity?.verified && identity.email ? { email: identity.email, email_verified: true } : {}
}
