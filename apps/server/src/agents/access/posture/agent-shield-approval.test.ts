/*
 * Checks the rules that decide when the owner must approve an agent's use, first as plain
 * functions and then through a running server. The function tests pass values straight in and
 * share no state. The server tests go through `answersWith`, which starts a server for each set of
 * switches, asks it with the owner's session and with an agent's credential, and shuts it down
 * before the caller compares the answers.
 */
import { describe, expect, it } from 'vitest'
import { startTestServer } from '../../../../test/test-server.ts'
import { anAccountService } from '../../../accounts/test/an-account-service.ts'
import {
  agentUseCategory,
  askReason,
  createApprovalPosture,
  requiresAgentShieldApproval,
} from './agent-shield-approval.ts'

it('takes nothing but true and false from a host', () => {
  const text = 'false' as unknown as boolean
  expect(() => createApprovalPosture({ strictMode: text, categoriesMode: false })).toThrow('must be boolean')
  expect(() => createApprovalPosture({ strictMode: false, categoriesMode: text })).toThrow('must be boolean')
})

// The match is exact, so `Money` with a capital isn't `money`. A plain property lookup on an
// object would find `constructor`, but `agentUseCategory` searches a list of values.
it.each([
  ['money', 'money'],
  ['Money', 'unknown'],
  ['constructor', 'unknown'],
  [undefined, 'unknown'],
])('the category %s of a grant counts as %s', (category, counted) => {
  expect(agentUseCategory({ category })).toBe(counted)
})

// After the name come the grant, the principal, the strict switch, the categories switch and the
// expected answer. In the fourth row the missing category counts as `unknown`, which isn't `read`,
// so the owner is asked. In the last row `money` asks nothing, because both switches are off.
it.each([
  ['a grant that asks for each use', { approvalMode: 'per_use', category: 'read' }, {}, false, false, true],
  ['a hosted agent', { approvalMode: 'none' }, { hosted: true }, false, false, true],
  ['strict mode', { approvalMode: 'none', category: 'read' }, {}, true, false, true],
  ['categories and a grant without one', { approvalMode: 'none' }, {}, false, true, true],
  ['categories and a grant for reading', { approvalMode: 'none', category: 'read' }, {}, false, true, false],
  ['none of these', { approvalMode: 'none', category: 'money' }, {}, false, false, false],
] as const)('asks the owner as it must with %s', (_about, grant, principal, strictMode, categoriesMode, asks) => {
  expect(requiresAgentShieldApproval(grant, principal, strictMode, categoriesMode)).toBe(asks)
})

// Strict mode is tested before the grant is looked at, so it asks even when the grant is null.
it('asks about no category where there is no grant', () => {
  expect(askReason(null, false, { strictMode: false, categoriesMode: true })).toBeNull()
  expect(askReason(null, false, { strictMode: true, categoriesMode: true })).toBe('shield_strict')
})

// Switches that are left out default to false, so each row holds just one bad value. `0` is falsy
// but no boolean, and is refused instead of being read as off.
it.each<[string, unknown[]]>([
  ['grant', [null, {}]],
  ['principal', [{ approvalMode: 'none' }, null]],
  ['strict mode', [{ approvalMode: 'none' }, {}, 'false']],
  ['categories', [{ approvalMode: 'none' }, {}, false, 0]],
])('decides nothing without a sound %s', (_what, given) => {
  const decide = () => requiresAgentShieldApproval(...(given as Parameters<typeof requiresAgentShieldApproval>))
  expect(decide).toThrow(new TypeError('trusted grant, principal and strict approval mode are required'))
})

describe('the server', () => {
  /** Returns what Ada and her agent read as the status, and the answer to a call that Ada makes on the agent's behalf. */
  async function answersWith(switches: object) {
    const { service, store, signUp } = anAccountService()
    const { send, stop } = await startTestServer({ store, auth: { mode: 'accounts', accounts: service, ...switches } })
    const { sessionToken } = await signUp('ada@example.org')
    const session = service.authenticate(sessionToken)
    const { credential } = service.agentCredentials.issue(session, { agentId: 'bot', label: 'Bot', channel: 'cli' })
    const ask = async (token: string, method: string, path: string) => {
      const headers = { authorization: `Bearer ${token}` }
      return (await send(method, path, { as: null, headers })).body
    }
    const answers = {
      status: await ask(sessionToken, 'GET', '/api/agent/v1/shield-status'),
      agent: await ask(credential, 'GET', '/api/agent/v1/shield-status'),
      olderCall: await ask(sessionToken, 'POST', '/api/agent/approvals/none/consume'),
    }
    service.close()
    await stop()
    return answers
  }

  const strict = { agentShieldRequireApproval: true }
  // The last two columns are the reported mode and the error of the older call. Strict mode
  // answers a person's older call with `forbidden_principal` even where `agentLegacyUserReserve`
  // is true.
  it.each([
    ['nothing set', {}, 'not_enabled', 'forbidden'],
    ['the older calls off', { agentLegacyUserReserve: false }, 'not_enabled', 'forbidden_principal'],
    ['strict mode', strict, 'approval_required', 'forbidden_principal'],
    [
      'strict mode and the older calls on',
      { ...strict, agentLegacyUserReserve: true },
      'approval_required',
      'forbidden_principal',
    ],
  ])('says what it demands, to people alone, and takes older calls as it should: %s', async (...row) => {
    const [, switches, mode, olderCall] = row
    const answers = await answersWith(switches)
    expect(answers.status).toEqual({ version: 1, mode, scope: 'tavra_managed_credential_use' })
    expect(answers.agent).toMatchObject({ error: 'forbidden_principal' })
    expect(answers.olderCall).toMatchObject({ error: olderCall })
  })

  // Strict mode is on here, yet the missing agent credentials win in `shieldStatus`.
  it('has no agents with the development token', async () => {
    const auth = { mode: 'dev-token', token: 'token-of-the-tests', agentShieldRequireApproval: true } as const
    const { send, stop } = await startTestServer({ auth })
    expect((await send('GET', '/api/agent/v1/shield-status')).body).toMatchObject({ mode: 'unavailable' })
    await stop()
  })
})
