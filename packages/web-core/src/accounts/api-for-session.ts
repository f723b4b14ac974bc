import { OrvaneTavraApi } from '../api/index.ts'
import type { IssuedSession } from '../records/index.ts'

/** Returns a client for the vault API that is signed in with this session. */
export function apiForSession({ sessionToken, accountId }: IssuedSession, { baseUrl }: { baseUrl?: string } = {}) {
  return new OrvaneTavraApi({ baseUrl, token: sessionToken, userId: accountId })
}
