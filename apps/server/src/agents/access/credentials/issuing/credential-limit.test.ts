/*
 * Fills an account up to the credential limit with rows written straight to the table, then issues
 * more through the service. Only that last step runs makeRoom, which counts after the new row is
 * stored and either forgets ended rows or refuses. The tests then look at what is left of
 * credentials, installs and grants. Each test gets its own account service and session.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { anAccountService } from '../../../../accounts/test/an-account-service.ts'
import type { AccountSession } from '../../../../http/callers.ts'
import { StorageLimitError } from '../../../../lib/refusals.ts'
import { aVault } from '../../../../store/test/records.ts'
import { aGrant } from '../../../test/records.ts'
import { MAX_CREDENTIALS } from './credential-limit.ts'

let accounts: ReturnType<typeof anAccountService>
let ada: AccountSession
beforeEach(async () => {
  accounts = anAccountService()
  ada = accounts.sessionOf(await accounts.signUp('ada@example.org'))
})
afterEach(() => accounts.close())

const agents = () => accounts.service.agentCredentials
const issue = (agentId: string) => agents().issue(ada, { agentId, label: 'Laptop', channel: 'cli' }).record

/** Adds credentials until the account has as many as it can have. */
function fill(revokedAt: number | null) {
  // Leaves room for what the test has issued itself: after one credential, 3,000 - 1 = 2,999 rows
  // are added.
  const left = MAX_CREDENTIALS - agents().list(ada).length
  // The value ?1 serves as credential id, agent name and install id, but no row in v1_agents goes
  // with it. When such a credential is forgotten, forgetInstall finds nothing to delete, so no
  // grants are revoked on its account.
  const insert = accounts.db.prepare(`
    INSERT INTO v1_agent_credentials (credential_id, account_id, agent_id, agent_uid, label, channel, secret_hash,
      created_at, expires_at, stop_epoch_at_issue, revoked_at)
    VALUES (?1, ?2, ?1, ?1, '', 'cli', x'', 0, ?3, 0, ?4)`)
  const expiresAt = accounts.clock.now() + 60_000
  for (let n = 0; n < left; n++) insert.run(`other-${n}`, ada.accountId, expiresAt, revokedAt)
}

it('refuses another credential while all of them work, and leaves no trace of it', () => {
  const first = issue('first')
  fill(null)
  expect(() => issue('one-more')).toThrow(
    new StorageLimitError('Your agents have 3,000 credentials, the most that is possible. Revoke some first.'),
  )
  // The install and the credential were written before the count of 3,001 led to the refusal. The
  // savepoint has to take both back.
  expect(agents().installsOf(ada.accountId, 'one-more')).toEqual([])
  // One ended row is enough: the next issue counts 3,001, forgets this one and ends at 3,000.
  agents().revoke(ada, first.credentialId)
  issue('one-more')
  expect(agents().list(ada)).toHaveLength(MAX_CREDENTIALS)
})

it('forgets what ended first, and gives nothing of it to a later install of the same name', () => {
  const { accountId } = ada
  accounts.store.putVault(accountId, 'home', aVault({ id: 'home', userId: accountId }))
  const target = { type: 'vault', id: 'home' } as const
  const addGrant = (id: string, agentId: string) =>
    accounts.store.putAgentGrant(accountId, aGrant({ id, agentId, ownerUserId: accountId, target }))
  const earlier = issue('worker')
  const working = issue('helper')
  addGrant('touched', 'worker')
  addGrant('untouched', 'worker')
  addGrant('of-helper', 'helper')
  agents().bindGrant(accountId, 'touched', earlier.agentUid)
  agents().revoke(ada, earlier.credentialId)
  // One millisecond after the clock's time, so that the revocation of "earlier" sorts first and
  // falls within the 100 rows that go at once.
  fill(accounts.clock.now() + 1)

  issue('another')
  expect(agents().installsOf(accountId, 'worker')).toEqual([])
  expect(agents().isLive(working.credentialId)).toBe(true)
  // The previous issue has removed 100 rows, so this one stays under the limit and forgets
  // nothing.
  const later = issue('worker')
  expect(agents().bindGrant(accountId, 'touched', later.agentUid)).toBe(false)
  const statusOf = (id: string) => accounts.store.getAgentGrant(accountId, id)?.status
  expect(['touched', 'untouched', 'of-helper'].map(statusOf)).toEqual(['revoked', 'revoked', 'active'])
})
