import type { Database } from '../../../database/open-database.ts'
import { query } from '../../../database/query.ts'
import { randomToken } from '../../../lib/tokens.ts'
import { createOneTimeCodes } from '../../../oauth/one-time-codes.ts'

/** What the owner allowed, and what the client has to show again to exchange the code. */
export interface Consent {
  client_id: string
  /** Exactly as the client asked for it. */
  redirect_uri: string
  code_challenge: string
  account_id: string
  credential_id: string
  /** Null only in rows from before there was a choice. */
  resource: string | null
}

const COLUMNS = ['client_id', 'redirect_uri', 'code_challenge', 'account_id', 'credential_id', 'resource'] as const
const CODE_TTL_MS = 5 * 60_000

/** Codes that stand for an owner's consent until the client exchanges them for tokens. */
export function createConsentCodes(db: Database, now: () => number) {
  const codes = createOneTimeCodes<Consent>(db, now, {
    table: 'remote_mcp_codes',
    columns: COLUMNS,
    lifetimeMs: CODE_TTL_MS,
  })
  const endConnection = query(
    db,
    'UPDATE remote_mcp_codes SET used_at = ? WHERE account_id = ? AND credential_id = ? AND used_at IS NULL',
  )

  return {
    ...codes,
    issue: (consent: Consent) => codes.issue(consent, `otc_code_${randomToken()}`),
    endConnection: (accountId: string, credentialId: string) => endConnection.run(now(), accountId, credentialId),
  }
}

export type ConsentCodes = ReturnType<typeof createConsentCodes>
