/**
 * Carries deletions to the applications.
 *
 * All of its state is in the database, so after a restart it simply goes on. An application that can't be reached is
 * tried again without end, after longer and longer waits. An application that refuses is not asked again: an alert
 * tells an operator to look at it. When all have confirmed, the account itself is deleted.
 */
import type { SignIntent } from '../../../accounts/deletion/deletion-order.ts'
import { query } from '../../../database/query.ts'
import { immediate } from '../../../database/transaction.ts'
import { errorName } from '../../../lib/error-name.ts'
import type { AppId } from '../../../memberships/app-memberships.ts'
import { AuthorityError } from '../../common/authority-error.ts'
import type { DeletionCoordinator } from '../coordinator.ts'
import { type DeliveryRow, expectedGenerations, type OperationRow } from '../operations.ts'
import type { TavraDeletionAdapter } from '../tavra-adapter.ts'
import type { AdapterAnswer, SendIntent } from './transports.ts'

export interface DeletionAlert {
  operationId: string
  reason: 'receipt_rejected' | 'binding_conflict' | 'no_progress_24h'
}

interface DeliveryOptions {
  coordinator: DeletionCoordinator
  sign: SignIntent
  mirel: SendIntent
  /** Null where Kol isn't served. */
  kol: SendIntent | null
  tavra: Pick<TavraDeletionAdapter, 'receive'>
  /** The identity from which this server's own adapter takes instructions. */
  coordinatorIdentity: string
  /** Tells an operator, once for each deletion. */
  alert?: (event: DeletionAlert) => void
  now?: () => number
  /** Spreads the attempts, so that deletions that failed together aren't all tried together. */
  jitter?: (ms: number) => number
}

type OpenDelivery = DeliveryRow & Pick<OperationRow, 'account_id' | 'action' | 'expected_json'>

const FIRST_RETRY_MS = 5000
const LONGEST_RETRY_MS = 60 * 60_000
const NO_PROGRESS_MS = 24 * 60 * 60_000
const NEVER = Number.MAX_SAFE_INTEGER
/** How long an application may still answer once the delivery is closed. The next process asks it again. */
const LAST_ANSWER_MS = 5000

const ACCEPTED = 202
const UNREACHABLE: AdapterAnswer = { status: 0 }
const TRIED_AGAIN = [ACCEPTED, 429, 503, UNREACHABLE.status]

/** This server's own part comes first: another application may take a minute, and agents could go on meanwhile. */
const DUE = `
  SELECT operation_id, app FROM deletion_deliveries WHERE state <> 'complete' AND next_at <= ?
  ORDER BY app <> 'tavra', next_at`
const OPEN = `
  SELECT deletion_deliveries.*, account_id, action, expected_json
  FROM deletion_deliveries JOIN deletion_operations USING (operation_id)
  WHERE operation_id = ? AND app = ? AND deletion_deliveries.state <> 'complete'`
const POSTPONE = `
  UPDATE deletion_deliveries SET state = 'retrying', attempts = ?, next_at = ?, error = ?
  WHERE operation_id = ? AND app = ? AND state <> 'complete'`
const KEEP_RETRYING = `
  UPDATE deletion_operations SET state = 'retrying', updated_at = ? WHERE operation_id = ? AND state <> 'complete'`
const UNFINISHED = `
  SELECT operation_id, account_id, action FROM deletion_operations WHERE state = 'complete' AND finalised_at IS NULL`
const STUCK = `
  SELECT operation_id FROM deletion_operations WHERE state <> 'complete' AND alerted_at IS NULL AND created_at <= ?`
const NEXT = `
  SELECT min(at) AS at FROM (
    SELECT next_at AS at FROM deletion_deliveries WHERE state <> 'complete' AND next_at < ${NEVER}
    UNION ALL
    SELECT created_at + ${NO_PROGRESS_MS} FROM deletion_operations WHERE state <> 'complete' AND alerted_at IS NULL)`

export type DeletionDelivery = ReturnType<typeof createDeletionDelivery>

export function createDeletionDelivery({
  coordinator,
  sign,
  mirel,
  kol,
  tavra,
  coordinatorIdentity,
  alert = () => {},
  now = Date.now,
  jitter = (ms) => Math.round(ms * (0.8 + Math.random() * 0.4)),
}: DeliveryOptions) {
  const { db } = coordinator
  const findDue = query<Pick<DeliveryRow, 'operation_id' | 'app'>>(db, DUE)
  const findOpen = query<OpenDelivery>(db, OPEN)
  const postpone = query(db, POSTPONE)
  const keepRetrying = query(db, KEEP_RETRYING)
  const findUnfinished = query<Pick<OperationRow, 'operation_id' | 'account_id' | 'action'>>(db, UNFINISHED)
  const markFinished = query(db, 'UPDATE deletion_operations SET finalised_at = ? WHERE operation_id = ?')
  const findStuck = query<{ operation_id: string }>(db, STUCK)
  const markAlerted = query(
    db,
    'UPDATE deletion_operations SET alerted_at = ? WHERE operation_id = ? AND alerted_at IS NULL',
  )
  const findNext = query<{ at: number | null }>(db, NEXT)

  let timer: NodeJS.Timeout | undefined
  let working: Promise<void> = Promise.resolve()
  let isWorking = false
  let isWanted = false
  let isClosed = false
  const lastRequest = new AbortController()

  /** Does what is due. A call during this work makes it look once more. A failure reaches all callers that wait. */
  function wake(): Promise<void> {
    isWanted = true
    if (!isWorking && !isClosed) working = work()
    return working
  }

  /** Starts nothing new. Resolves when the attempt under way is over, which is broken off after some seconds. */
  async function close(): Promise<void> {
    isClosed = true
    clearTimeout(timer)
    const deadline = setTimeout(() => lastRequest.abort(), LAST_ANSWER_MS)
    // The callers of `wake` get the failure, and the next process finds the work undone.
    await working.catch(() => {})
    clearTimeout(deadline)
  }

  async function work() {
    isWorking = true
    // If the database fails, the same work would be due again at once, and the applications be asked over and over.
    let nextAt: number | null = now() + FIRST_RETRY_MS
    try {
      while (isWanted && !isClosed) {
        isWanted = false
        await run()
      }
      if (!isClosed) nextAt = findNext.get()!.at
    } finally {
      isWorking = false
      sleepUntil(nextAt)
    }
  }

  function sleepUntil(at: number | null) {
    clearTimeout(timer)
    if (isClosed || at === null) return
    // At most a day, even if the clock was changed: a timer can't wait for more than a few weeks.
    const delay = Math.min(Math.max(at - now(), 0), NO_PROGRESS_MS)
    timer = setTimeout(() => wakeUnattended(wake), delay).unref()
  }

  async function run() {
    for (const { operation_id, app } of findDue.all(now())) {
      if (isClosed) return
      // The receipt may have come while another application was asked.
      const delivery = findOpen.get(operation_id, app)
      if (delivery) await attempt(delivery)
    }
    finish()
    for (const { operation_id } of findStuck.all(now() - NO_PROGRESS_MS)) raise(operation_id, 'no_progress_24h')
  }

  async function attempt(delivery: OpenDelivery) {
    const { operation_id: operationId, app, account_id: sub, action } = delivery
    const intent = sign({ aud: app, sub, action, generations: expectedGenerations(delivery), operationId })
    const { status, body } = await send(app, intent)

    const attempts = delivery.attempts + 1
    if (status === 200) {
      if (isAccepted(operationId, app, body)) finish()
      else giveUp(delivery, attempts, 'receipt_rejected')
    } else if (TRIED_AGAIN.includes(status)) {
      const delay = jitter(Math.min(FIRST_RETRY_MS * 2 ** (attempts - 1), LONGEST_RETRY_MS))
      record(delivery, attempts, now() + delay, status === ACCEPTED ? null : 'adapter_unavailable')
    } else {
      giveUp(delivery, attempts, 'binding_conflict')
    }
  }

  async function send(app: AppId, intent: string): Promise<AdapterAnswer> {
    if (app === 'tavra') return sendHere(intent)
    const transport = app === 'kol' ? kol : mirel
    try {
      return transport ? await transport(intent, lastRequest.signal) : UNREACHABLE
    } catch {
      return UNREACHABLE
    }
  }

  function sendHere(intent: string): AdapterAnswer {
    try {
      return { status: 200, body: tavra.receive({ intent, authenticatedServiceIdentity: coordinatorIdentity }) }
    } catch (error) {
      return { status: error instanceof AuthorityError ? error.status : 503 }
    }
  }

  /** Returns false for a refused receipt. A failure of the database says nothing about the receipt, so it is thrown. */
  function isAccepted(operationId: string, app: AppId, receipt: unknown): boolean {
    try {
      coordinator.submitReceipt(app, operationId, { version: 1, receipt })
      return true
    } catch (error) {
      if (error instanceof AuthorityError) return false
      throw error
    }
  }

  function giveUp(delivery: OpenDelivery, attempts: number, reason: DeletionAlert['reason']) {
    if (record(delivery, attempts, NEVER, 'binding_conflict')) raise(delivery.operation_id, reason)
  }

  /** Returns false when the application has sent its receipt in a request of its own meanwhile. That receipt counts. */
  function record({ operation_id, app }: OpenDelivery, attempts: number, nextAt: number, error: DeliveryRow['error']) {
    return immediate(db, () => {
      keepRetrying.run(now(), operation_id)
      return postpone.run(attempts, nextAt, error, operation_id, app).changes > 0
    })
  }

  function raise(operationId: string, reason: DeletionAlert['reason']) {
    if (markAlerted.run(now(), operationId).changes === 0) return
    const tell = async () => alert({ operationId, reason })
    tell().catch((error) => console.error('An alert about a deletion failed:', errorName(error)))
  }

  /** Finishes what every application has confirmed. Of a deleted account only a digest of its id stays. */
  function finish() {
    for (const { operation_id: operationId, account_id: accountId, action } of findUnfinished.all()) {
      immediate(db, () => {
        const at = now()
        if (action === 'account-delete') coordinator.accounts.deleteAccount(accountId)
        markFinished.run(at, operationId)
        coordinator.forgetSubject(operationId)
      })
    }
  }

  return Object.freeze({ wake, close })
}

/** For callers that don't wait for the work. A failure is only logged, since the work will be tried again. */
export function wakeUnattended(wake: DeletionDelivery['wake']) {
  wake().catch((error) => console.error('Deletions could not be delivered:', errorName(error)))
}
