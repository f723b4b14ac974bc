import { beforeEach, expect, it } from 'vitest'
import { agentsOfAda } from '../../agents/test/agents-of-ada.ts'
import { immediate } from '../../database/transaction.ts'
import type { AgentPrincipal } from '../../http/callers.ts'
import { listConnectionGrants } from './connection-grants.ts'

const HOME = { type: 'vault', id: 'home' } as const
const LOGIN = { type: 'item', id: 'login-1' } as const
const about = { kind: 'agent', userId: 'ada', agentId: 'bot', channel: 'mcp', hosted: true, session: null } as const
const bot: AgentPrincipal = { ...about, agentUid: 'one', credentialId: 'one' }

let ada: ReturnType<typeof agentsOfAda>
beforeEach(() => {
  ada = agentsOfAda()
})

const list = () => listConnectionGrants(ada.sources, bot, { withRevoked: false, isOwn: () => true })

it('says of each grant of the install what the owner’s rules make of it', async () => {
  ada.addInstall('two')
  ada.addGrant({ id: 'for-home', target: HOME })
  ada.addGrant({ id: 'for-login', target: LOGIN })
  ada.addGrant({ id: 'for-one-host', target: LOGIN, allowedHosts: ['example.com'] }, 'one')
  ada.addGrant({ id: 'expired', target: HOME, expiresAt: '2026-12-31T00:00:00.000Z' })
  ada.addGrant({ id: 'of-another-install', target: LOGIN }, 'two')
  ada.setPassport('one', 'item login-1 never')

  const listed = (await list()).map((grant) => [grant.id, grant.effectiveMode, grant.hasItemExceptions])
  // All were stored at the same moment, so their ids decide.
  expect(listed).toEqual([
    ['expired', 'never', true],
    ['for-home', 'ask', true],
    ['for-login', 'never', false],
    ['for-one-host', 'never', false],
  ])
})

it('gives other requests their turn while it lists a thousand grants', async () => {
  immediate(ada.store.db, () => {
    for (let number = 0; number < 1000; number++) ada.addGrant({ id: `grant-${number}` })
  })
  let turns = 0
  let isListing = true
  const count = () => {
    turns++
    if (isListing) setImmediate(count)
  }
  count()
  expect(await list()).toHaveLength(1000)
  isListing = false
  expect(turns).toBeGreaterThan(20)
})
