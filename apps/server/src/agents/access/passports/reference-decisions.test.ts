/*
 * Plays each reference case on those ways from PATHS that apply to it, and compares decision and
 * reason. The cases are joined with their ways into test rows while the module loads. For each
 * row, decide builds the situation in a fresh store, from rules and installs to the grant and its
 * bindings, and only then asks. The owner_access way takes its answer from describeAccess; the
 * others ask decideUse as the actor that actorOn picks.
 */
import type { ApprovalMode } from '@orvane-tavra/agent-broker'
import cases from '@orvane-tavra/passport-spec/reference-cases.json' with { type: 'json' }
import { afterEach, beforeEach, expect, it } from 'vitest'
import { aGrant } from '../../test/records.ts'
import { decideUse, type UseActor } from '../decision/use-decision.ts'
import { describeAccess } from '../overview/access-rows.ts'
import { adaAndHerAgent, type Rule } from './test/ada-and-her-agent.ts'

interface DecisionCase {
  name: string
  item?: string
  rows?: Record<string, string[][]>
  actor?: string
  installs?: string[]
  retired?: string[]
  boundInstall?: string
  /**
   * With null the parent grant is stored but bound to no install, unlike a case without an
   * ancestor, which has no parent grant at all.
   */
  ancestor?: { boundInstall: string | null }
  hosted?: boolean
  deletedItem?: string
  clientVaultId?: string
  approvalMode?: ApprovalMode
  category?: string
  strictMode?: boolean
  categoriesMode?: boolean
  decision: string
  reason: string
}

interface Ways {
  paths: string[]
  /**
   * By path, and only where the outcome differs from the case's own.
   */
  expected?: Record<string, { decision: string; reason: string }>
}

/** The ways to a use that differ in what the decision itself is asked. The others add checks of their own. */
const PATHS = ['direct', 'http_legacy', 'owner_access', 'hosted_mcp', 'machine']
const ways: Record<string, Ways> = cases.decisionApplicability
const rows = (cases.decisions as DecisionCase[]).flatMap((situation) => {
  // A case without an entry here stops the whole file while it loads, so none is skipped silently.
  const { paths, expected = {} } = ways[situation.name]!
  return PATHS.filter((path) => paths.includes(path)).map((path) => {
    const { decision, reason } = expected[path] ?? situation
    return [situation.name, path, `${decision} ${reason}`, situation] as const
  })
})

let ada: ReturnType<typeof adaAndHerAgent>
beforeEach(() => {
  ada = adaAndHerAgent()
})
afterEach(() => ada.store.close())

it.each(rows)('"%s" on the way "%s": %s', (_name, path, outcome, situation) => {
  const { decision, reason } = decide(situation, path)
  expect(`${decision} ${reason}`).toBe(outcome)
})

function decide(situation: DecisionCase, path: string) {
  const { item = 'login-1', installs = ['one'], retired = [], strictMode, categoriesMode, deletedItem } = situation
  const { store, credentials, passports, clock } = ada
  for (const [install, rules] of Object.entries(situation.rows ?? {})) {
    // A rule comes as separate words: item, login-1 and ask become "item login-1 ask".
    ada.save(
      rules.map((rule) => rule.join(' ') as Rule),
      undefined,
      install,
    )
    // The case is about the passport alone, so the grant below is the only one.
    store.db.exec('DELETE FROM vault_access_grants')
  }
  // Runs after the rules are saved, as these may belong to installs that the case then lacks.
  // Retired ones keep their row but aren't connected below.
  keepInstalls([...installs, ...retired])
  for (const install of installs) ada.connect(install)
  if (deletedItem) {
    const tombstone = { kind: 'item', id: deletedItem, vaultId: 'personal', userId: 'ada', revision: 2 } as const
    store.putItem('ada', deletedItem, { ...tombstone, deleted: true }, 1)
  }

  const { approvalMode = 'none', category, boundInstall, ancestor } = situation
  const lineage = { parentGrantId: 'above', taskRunId: 'run-1', delegationDepth: 1, delegationReceiptId: 'receipt-1' }
  // Without an ancestor the spread adds nothing, and the grant has no parent.
  const grant = aGrant({ target: { type: 'item', id: item }, approvalMode, category, ...(ancestor && lineage) })
  if (ancestor) {
    store.putAgentGrant('ada', aGrant({ id: 'above' }))
    if (ancestor.boundInstall) credentials.bindGrant('ada', 'above', ancestor.boundInstall)
  }
  // Stored as it is: the cases are also about grants that couldn't be made any more.
  store.db
    .prepare(`INSERT INTO vault_access_grants SELECT ?, 'ada', 'bot', 1, 'active', 0, 5, NULL, 'item', ?, ?, ''`)
    .run(grant.id, item, JSON.stringify(grant))
  if (boundInstall) credentials.bindGrant('ada', grant.id, boundInstall)

  const sources = { store, credentials, passports, now: clock.now, strictMode, categoriesMode }
  if (path === 'owner_access') {
    const hosted = situation.hosted ?? null
    const access = describeAccess(sources, { accountId: 'ada', agentUid: 'one', hosted })
    return [...access].find(({ target }) => target.id === item)!
  }
  const actor = actorOn(path, situation)
  const asked = { accountId: 'ada', operation: 'USE', targetType: 'item', targetId: item } as const
  // A machine is asked about without a grant, even though one is stored.
  return decideUse(sources, { ...asked, actor, grant: actor.kind === 'machine' ? null : grant })
}

function actorOn(path: string, { actor, hosted = false }: DecisionCase): UseActor {
  // The path counts before the actor of the case: http_legacy gives a legacy user even where the
  // case names a machine.
  if (path === 'http_legacy' || actor === 'legacy_user') return { kind: 'legacy_user', agentId: 'bot' }
  if (path === 'machine' || actor === 'machine') return { kind: 'machine', machineUid: 'one' }
  return { kind: 'agent', agentUid: 'one', hosted: hosted || path === 'hosted_mcp' }
}

function keepInstalls(installs: string[]) {
  // An empty list removes every install, since NOT IN an empty set holds for each row.
  const others = 'DELETE FROM v1_agents WHERE agent_uid NOT IN (SELECT value FROM json_each(?))'
  ada.store.db.prepare(others).run(JSON.stringify(installs))
}
