/*
 * Checks the audit writer against a log in a fresh store, with a fixed clock. The purpose carries
 * a credential, so one call shows both results: the caller gets the event as it was described,
 * while the log holds a redacted copy.
 */
import { expect, it } from 'vitest'
import { CiphertextStore } from '../../../store/ciphertext-store.ts'
import { createAuditLog } from './audit-log.ts'
import { type AuditFields, createAuditWriter } from './audit-writer.ts'

const NOON = Date.parse('2027-01-01T12:00:00.000Z')
const CREDENTIAL = `ota_${'a'.repeat(26)}_${'B'.repeat(43)}`

it('stores an event without the credential that an agent put into it, and returns it as it was described', () => {
  const log = createAuditLog(new CiphertextStore().db)
  const write = createAuditWriter({ appendAgentAudit: log.append }, () => NOON)
  const about = {
    grantId: 'grant-1',
    agentId: 'bot',
    actorId: 'bot',
    runId: 'run-1',
    traceId: 'run-1',
    operation: 'USE',
    targetType: 'item',
    targetId: 'login-1',
    purpose: `Read the invoices with ${CREDENTIAL}`,
    eventType: 'grant.consume_failed',
    status: 'denied',
    channel: 'cli',
  } satisfies Partial<AuditFields>

  const event = write({ accountId: 'ada', agentUid: null, ...about })
  // What the caller leaves out comes back as null, unlike `agentUid` and `category`, which get no
  // key at all.
  const unknown = { authorityRevision: null, approvalId: null, useOrdinal: null, receiptId: null, detail: null }
  const expected = { kind: 'vaultAuditEvent', version: 1, ownerUserId: 'ada', ...about, ...unknown }
  expect(event).toEqual({ ...expected, id: expect.any(String), createdAt: '2027-01-01T12:00:00.000Z' })
  // `toEqual` passes over members that are undefined, so only these two checks prove that the keys
  // are absent.
  expect(event).not.toHaveProperty('agentUid')
  expect(event).not.toHaveProperty('category')
  expect(log.list('ada')).toEqual([{ ...event, purpose: 'Read the invoices with [REDACTED]' }])

  const known = { agentUid: 'agt_1', category: 'login', useOrdinal: 2, detail: 'after_revocation' }
  expect(write({ accountId: 'ada', ...about, ...known })).toMatchObject(known)
})
