import { OrvaneTavraApi } from '../api/index.ts'
import type { AccountSession } from './account-answers.ts'

/** The vault API as the signed-in person. */
export function apiForSession({ sessionToken, accountId }: AccountSession, { baseUrl }: { baseUrl?: string } = {}) {
  return new OrvaneTavraApi({ baseUrl, token: sessionToken, userId: accountId })
}
