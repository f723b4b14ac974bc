/*
 * Checks how a stored grant is shown to its owner, to an agent and to a client that knows no
 * approvals. A fresh account is set up before each test; most tests change its passports, installs
 * or credentials through `ada` and look at the same grant again. Each look goes through `seen`,
 * which builds a new context and runs the steps to their end. The last test builds its context by
 * hand to count how often the vault of a target is looked up.
 */
import type { AccessGrant } from '@orvane-tavra/agent-broker'
import { afterEach, beforeEach, expect, it } from 'vitest'
import type { Principal } from '../../../http/callers.ts'
import { finish } from '../../../lib/steps.ts'
import { agentsOfAda } from '../../test/agents-of-ada.ts'
import { type AccessSources, createAccessContext } from './access-context.ts'
import { type GrantReader, grantViews, withoutLabels } from './grant-view.ts'

let ada: ReturnType<typeof agentsOfAda>
beforeEach(() => {
  ada = agentsOfAda()
})
afterEach(() => ada.store.close())

const owner: Principal = { kind: 'user', userId: 'ada', session: null }
/**
 * Leaves `hosted` out, so `grantViews` passes false for such an agent, where for the owner it
 * passes null.
 */
const agentOf = (agentUid: string): Principal => ({
  kind: 'agent',
  userId: 'ada',
  agentId: 'bot',
  agentUid,
  credentialId: agentUid,
  channel: 'cli',
  session: null,
})

/**
 * The context is made on every call, so a passport set between two looks counts in the second.
 * Without overrides the reader is the owner, who knows no approvals.
 */
function seen(grant: AccessGrant, reader: Partial<GrantReader> = {}, posture: Partial<AccessSources> = {}) {
  const sources = { ...ada.sources, ...posture }
  const context = createAccessContext(sources, 'ada')
  return finish(grantViews(sources, context, { principal: owner, knowsApprovals: false, ...reader })(grant))
}

it('shows a grant that allows no use as it is stored', () => {
  const grant = ada.addGrant({ operations: ['REVEAL'] })
  // `toBe` asks for the very same object: without USE the view returns before it looks for
  // installs or adds a label.
  expect(seen(grant)).toBe(grant)
})

it('leads an agent to ask where the owner has to approve', () => {
  const grant = ada.addGrant()
  expect(seen(grant, { principal: agentOf('one') })).toMatchObject({ effectiveMode: 'allowed', approvalMode: 'none' })
  ada.setPassport('one', 'item login-1 ask')
  const asks = { effectiveMode: 'ask', accessReason: 'passport_ask' }
  expect(seen(grant, { principal: agentOf('one') })).toMatchObject({ ...asks, approvalMode: 'per_use' })
  // Only an agent's view turns "ask" into `per_use`. The owner keeps the stored mode and learns of
  // the approval from the labels.
  expect(seen(grant, { knowsApprovals: true })).toMatchObject({ ...asks, approvalMode: 'none' })
  expect(ada.store.getAgentGrant('ada', grant.id)).toEqual(grant)
})

it("takes an unbound grant's answer only from installs that agree", () => {
  ada.addInstall('two')
  const grant = ada.addGrant()
  expect(seen(grant)).toMatchObject({ effectiveMode: 'allowed', accessReason: 'grant' })
  // An install without a credential that works has no say.
  ada.addInstall('ended')
  ada.store.db.exec("UPDATE v1_agent_credentials SET revoked_at = 1 WHERE credential_id = 'ended'")
  expect(seen(grant)).toMatchObject({ effectiveMode: 'allowed', accessReason: 'grant' })
  ada.setPassport('two', 'vault home never')
  // Install one still allows and two now denies. The two decisions aren't alike, so neither is
  // shown.
  expect(seen(grant)).toMatchObject({ effectiveMode: 'unknown', accessReason: 'install_context_required' })
  // An agent's view takes only its own install into account, so the same grant has a definite
  // answer here.
  expect(seen(grant, { principal: agentOf('two') })).toMatchObject({ accessReason: 'passport_never' })

  // Once bound, the grant is decided for install two alone, and what one would answer no longer
  // matters.
  ada.credentials.bindGrant('ada', grant.id, 'two')
  expect(seen(grant)).toMatchObject({ effectiveMode: 'never', accessReason: 'passport_never' })
})

it('says that items of a vault are decided otherwise', () => {
  const grant = ada.addGrant({ target: { type: 'vault', id: 'home' } })
  expect(seen(grant)).toMatchObject({ hasItemExceptions: false })
  // The vault stays allowed while login-1 is denied, which makes one exception, well below the 100
  // that are listed.
  ada.setPassport('one', 'item login-1 never')
  expect(seen(grant)).toMatchObject({
    effectiveMode: 'allowed',
    hasItemExceptions: true,
    itemExceptionsTruncated: false,
  })
})

it.each<[string, Partial<AccessSources>, Partial<AccessGrant>]>([
  ['strict mode', { strictMode: true }, {}],
  ['a category that asks', { categoriesMode: true }, { category: 'login' }],
  // The labels say "unknown", since the destination isn't known. The older client still has to ask.
  ['a grant for some hosts in strict mode', { strictMode: true }, { allowedHosts: ['api.example.com'] }],
])(
  'tells an older client that it has to ask: %s. It can send the grant back as it was read',
  (_about, posture, over) => {
    const grant = ada.addGrant(over)
    const view = seen(grant, {}, posture)
    expect(view).toMatchObject({ categoryApprovalRequired: true, approvalMode: 'none' })
    // `approvalMode` isn't a label and isn't stripped, so this holds only because the owner's view
    // leaves it as stored.
    expect(withoutLabels(view)).toEqual(grant)
    // Each of these three looks takes away one condition of the flag: a reader without approvals,
    // a posture that asks, and the owner as reader.
    expect(seen(grant, { knowsApprovals: true }, posture)).not.toHaveProperty('categoryApprovalRequired')
    expect(seen(grant)).not.toHaveProperty('categoryApprovalRequired')
    expect(seen(grant, { principal: agentOf('one') }, posture)).not.toHaveProperty('categoryApprovalRequired')
  },
)

it('tells an older client so about a hosted agent, and not where the grant says it already', () => {
  ada.connectHosted('one')
  ada.store.db.exec("UPDATE v1_agent_credentials SET revoked_at = 1 WHERE credential_id = 'one'")
  expect(seen(ada.addGrant({ id: 'silent' }))).toMatchObject({ accessReason: 'hosted', categoryApprovalRequired: true })
  const asks = ada.addGrant({ id: 'asks', approvalMode: 'per_use' })
  // With `per_use` stored, the record itself tells the client to ask, so the flag is left out.
  expect(seen(asks)).not.toHaveProperty('categoryApprovalRequired')
})

it('shows the grants of an agent without going through all of them for each of its former installs', () => {
  const home = { type: 'vault', id: 'home' } as const
  for (let n = 0; n < 100; n++) {
    ada.addInstall(`former-${n}`)
    ada.addGrant({ id: `of-former-${n}`, target: home }, `former-${n}`)
    ada.addGrant({ id: `unbound-${n}`, target: { type: 'item', id: n % 2 ? 'login-1' : 'login-2' } })
  }
  // With no live install left, an unbound grant is shown by the last install of its agent, and a
  // bound one still by its own.
  ada.store.db.exec('UPDATE v1_agent_credentials SET revoked_at = 1')
  const context = createAccessContext(ada.sources, 'ada')
  let looked = 0
  const vaultOf: typeof context.vaultOf = (type, id) => {
    looked++
    return context.vaultOf(type, id)
  }
  const view = grantViews(ada.sources, { ...context, vaultOf }, { principal: owner, knowsApprovals: true })
  const reasons = new Set(context.grants.map((grant) => finish(view(grant)).accessReason))
  expect(reasons).toEqual(new Set(['install_retired']))
  // There are 200 grants, so this leaves fewer than five lookups for each. Going through all of
  // them for each of 100 installs would take about 20,000.
  expect(looked).toBeLessThan(200 * 5)
})
