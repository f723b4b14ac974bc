/**
 * How machines use API secrets.
 *
 * The server hands out the sealed key and the encrypted item, and the machine opens them by itself. Each use gets a
 * handle, with which the machine reports once how it went. Only the machine has the handle, and the table keeps its
 * digest. A use that is never reported stays open, and counts all the same.
 */
import { randomUUID } from 'node:crypto'
import { redactForPersistence } from '@orvane-tavra/agent-broker'
import type { MachineUse } from '@orvane-tavra/web-core/records'
import { query } from '../../database/query.ts'
import type { MachinePrincipal } from '../../http/callers.ts'
import { randomToken, sha256Hex } from '../../lib/tokens.ts'
import { readItem } from '../../records/item-store.ts'
import { AgentUseError } from '../access/agent-use-error.ts'
import { decideUse, type PassportRules } from '../access/decision/use-decision.ts'
import type { AgentGrants } from '../access/grants/grant-store.ts'
import { assertMayStoreMore, countComingResult, forgetComingResult } from '../access/growth-refusal.ts'
import { accountSignedOnly } from '../access/intent-keys/signed-only.ts'
import type { AgentAudit } from '../evidence/audit/audit-log.ts'
import { createAuditWriter } from '../evidence/audit/audit-writer.ts'
import type { ReceiptSigner } from '../evidence/receipts/receipt-signer.ts'
import type { AgentReceipts } from '../evidence/receipts/receipt-store.ts'
import { createReceiptWriter, type ServerReceipt } from '../evidence/receipts/receipt-writer.ts'
import type { MachineGrants } from './machine-grants.ts'
import type { MachineUseRequest, MachineUseResult } from './machine-requests.ts'
import { redactMachineTokens } from './machine-token.ts'
import type { MachineTokens } from './machine-tokens.ts'

/** The store as this room needs it. */
export type MachineStore = AgentGrants & AgentAudit & AgentReceipts

interface MachineUseParts {
  store: MachineStore
  passports: PassportRules | null
  signer: ReceiptSigner | null
  now: () => number
  tokens: MachineTokens
  grants: MachineGrants
}

/** A use with its machine. */
interface MachineUseRow {
  machine_uid: string
  label: string
  item_id: string
  run_id: string
  result: 'ok' | 'failed' | null
  machine_revoked_at: number | null
}

const DAY_MS = 24 * 60 * 60_000

const FIND_USE = `
  SELECT machine_uid, label, item_id, run_id, result, revoked_at AS machine_revoked_at
  FROM v1_machine_uses JOIN v1_machines USING (machine_uid)
  WHERE handle = ? AND machine_uid = ? AND account_id = ?`

/** What writes takes part in the transaction that the caller has open. */
export function createMachineUses({ store, passports, signer, now, tokens, grants }: MachineUseParts) {
  const { db } = store
  // Uses that lie a day ahead were made while the clock was wrong.
  const countUses = query<{ count: number }>(
    db,
    'SELECT count(*) AS count FROM v1_machine_uses WHERE machine_uid = ? AND created_at > ? AND created_at < ?',
  )
  const insertUse = query(
    db,
    'INSERT INTO v1_machine_uses (handle, machine_uid, item_id, run_id, created_at) VALUES (?, ?, ?, ?, ?)',
  )
  const findUse = query<MachineUseRow>(db, FIND_USE)
  const saveResult = query(db, 'UPDATE v1_machine_uses SET result = ?, reason = ? WHERE handle = ?')

  // The label is the owner's own text, and may hold a token by mistake.
  const audit = createAuditWriter(
    { appendAgentAudit: (owner, event) => store.appendAgentAudit(owner, redactMachineTokens(event)) },
    now,
  )
  const writeReceipt = createReceiptWriter({
    receipts: store,
    signer,
    redact: (receipt) => redactMachineTokens(redactForPersistence(receipt)),
  })

  function use(machine: MachinePrincipal, { itemId, runId }: MachineUseRequest): MachineUse {
    const { userId: accountId, machineUid } = machine
    const usedAt = now()
    const token = tokens.stillLive(machine, usedAt)
    // A machine can't sign what it is about to use.
    if (accountSignedOnly(db, accountId)) throw new AgentUseError('signed_use_required', 403)

    const grant = grants.usable(accountId, machineUid, itemId)
    if (!grant || !isAllowed(machine, itemId)) throw new AgentUseError('use_refused', 403)
    const { envelopeRecord, generation, dailyLimit } = grant
    const usesToday = countUses.get(machineUid, usedAt - DAY_MS, usedAt + DAY_MS)!.count
    if (usesToday >= dailyLimit) throw new AgentUseError('daily_limit', 403)
    assertMayStoreMore(db, accountId, machineUid)

    const handle = randomToken()
    insertUse.run(sha256Hex(handle), machineUid, itemId, runId, usedAt)
    tokens.noteUse(token, usedAt)
    countComingResult(db, accountId, machineUid)
    const described = describe({ machine_uid: machineUid, label: token.label, item_id: itemId, run_id: runId })
    audit({ accountId, ...described, eventType: 'execution.started', status: 'running' })
    return { handle, envelopeRecord, generation, item: readItem(db, itemId) }
  }

  /** Whether the rules that hold for all callers let the machine use the item. */
  function isAllowed({ userId: accountId, machineUid }: MachinePrincipal, targetId: string): boolean {
    const asked = { accountId, grant: null, operation: 'USE', targetType: 'item', targetId } as const
    const actor = { kind: 'machine', machineUid } as const
    return decideUse({ store, credentials: null, passports, now }, { ...asked, actor }).decision === 'allow'
  }

  /** Closes a use with its receipt. A machine that was revoked meanwhile may still say how its use went. */
  function report(
    { userId: accountId, machineUid }: MachinePrincipal,
    handle: string,
    { status, reason }: MachineUseResult,
  ): ServerReceipt {
    const handleHash = sha256Hex(handle)
    const used = findUse.get(handleHash, machineUid, accountId)
    if (!used) throw new AgentUseError('not_found', 404)
    if (used.result) throw new AgentUseError('result_already_recorded', 409)

    const receipt = writeReceipt(receiptOf(accountId, used, { status, reason }, now()), 'alone')
    saveResult.run(status === 'succeeded' ? 'ok' : 'failed', reason, handleHash)
    const closed = { eventType: `execution.${status}`, status, receiptId: receipt.id, detail: reason } as const
    audit({ accountId, ...describe(used), ...closed })
    forgetComingResult(db, accountId, machineUid)
    return receipt
  }

  return { use, report }
}

/** What the audit log and the receipt say alike. The owner knows the machine by its label. */
function describe({
  machine_uid,
  label,
  item_id,
  run_id,
}: Pick<MachineUseRow, 'machine_uid' | 'label' | 'item_id' | 'run_id'>) {
  return {
    grantId: `machine:${machine_uid}:${item_id}`,
    agentId: machine_uid,
    actorId: label,
    runId: run_id,
    traceId: run_id,
    operation: 'USE',
    targetType: 'item',
    targetId: item_id,
    purpose: 'Machine secret use',
    channel: 'machine',
  } as const
}

function receiptOf(
  ownerUserId: string,
  used: MachineUseRow,
  { status, reason }: MachineUseResult,
  at: number,
): ServerReceipt {
  const id = randomUUID()
  const { grantId, channel, ...described } = describe(used)
  return {
    kind: 'vaultExecutionReceipt',
    version: 1,
    id,
    receiptId: id,
    grantId,
    grantRevision: 1,
    ownerUserId,
    ...described,
    status,
    authorityRevision: null,
    approvalId: null,
    useOrdinal: 1,
    runtimeAdapterId: null,
    // The machine gets the secret itself.
    plaintextDisclosed: true,
    error: reason,
    channel,
    afterRevocation: used.machine_revoked_at !== null,
    createdAt: new Date(at).toISOString(),
  }
}
