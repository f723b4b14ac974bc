/*
 * Runs the real broker against an in-memory store and passes what it wrote to the two validators
 * of this folder. Each case varies the password or how the runtime behaves, and the same request
 * is then sent again.
 */
import {
  type CredentialRuntime,
  createGrant,
  MemoryGovernanceStore,
  type SecretResolver,
  VaultAgentBroker,
} from '@orvane-tavra/agent-broker'
import { expect, it } from 'vitest'
import { assertVaultAuditEvent } from './audit-event.ts'
import { assertVaultExecutionReceipt } from './execution-receipt.ts'

const target = { type: 'item', id: 'item-1' } as const
const context = {
  actorId: 'companion',
  initiatingUserId: 'ada',
  agentId: 'bot',
  runId: 'run-1',
  traceId: 'trace-1',
  scope: { type: 'account', id: 'ada' },
}

/**
 * Gives a function, not a promise, so the rejection arises only when the broker calls the runtime.
 */
const failing = (message: string) => () => Promise.reject(new Error(message))

// A receipt that the server refuses would leave a spent use without a result.
it.each<[string, string, CredentialRuntime['useCredential']]>([
  ['a use', 'hunter2', async () => ({ output: {} })],
  ['a use with a password that is a word of the record', 'USE', async () => ({ output: {} })],
  ['a runtime with a sentence for a name', 'hunter2', async () => ({ adapterId: 'My runtime!' })],
  ['a failure that names a credential', 'hunter2', failing('Wrong password: hunter2')],
  ['a failure that is told at length', 'hunter2', failing('Authorisation failed. '.repeat(100))],
])('accepts what the broker writes about %s', async (_what, password, useCredential) => {
  const governance = new MemoryGovernanceStore()
  // The purpose and the operation both contain USE, which is the password in the second case.
  // Blotting that word out everywhere would leave an operation that assertOperation refuses.
  const about = { ownerUserId: 'ada', agentId: 'bot', target, purpose: 'USE the shop', approvalMode: 'none' } as const
  await governance.putGrant(createGrant({ id: 'grant-1', ...about, operations: ['USE'] }))
  const login = { kind: 'login', username: 'ada', password, origin: 'https://shop.example' }
  // The revision is 2,015 characters long and worded like a credential, which tests what the
  // broker stores as authorityRevision.
  const broker = new VaultAgentBroker({
    governance,
    authority: { recheck: async () => ({ allowed: true, revision: `session token: ${'7'.repeat(2000)}` }) },
    secretResolver: { resolve: async () => login } as unknown as SecretResolver,
    runtime: { useCredential },
  })

  const request = { grantId: 'grant-1', operation: 'USE', target, purpose: about.purpose, context } as const
  // A success passes by the catch; a failure must carry this code.
  await broker.execute(request).catch((error) => expect(error.code).toBe('EXECUTION_FAILED'))
  // The second attempt is refused: the grant allowed one use.
  await expect(broker.execute(request)).rejects.toThrow('grant is exhausted')

  const [receipts, events] = [await governance.listReceipts(), await governance.listAudit()]
  // Both calls together leave one receipt and three events. The counts also keep the loops below
  // from passing over empty lists.
  expect([receipts.length, events.length]).toEqual([1, 3])
  for (const receipt of receipts) assertVaultExecutionReceipt(receipt, 'ada')
  for (const event of events) assertVaultAuditEvent(event, 'ada')
})
