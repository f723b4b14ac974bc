import type { MachineUse } from '@orvane-tavra/web-core/records'
import { countRecord } from '../../database/daily-growth.ts'
import { immediate } from '../../database/transaction.ts'
import type { AccountSession, MachinePrincipal } from '../../http/callers.ts'
import { requireFresh } from '../../http/fresh.ts'
import { assertOpaqueId } from '../../validate/checks.ts'
import type { PassportRules } from '../access/decision/use-decision.ts'
import { assertMayStoreMore, OWNER } from '../access/growth-refusal.ts'
import type { ReceiptSigner } from '../evidence/receipts/receipt-signer.ts'
import type { ServerReceipt } from '../evidence/receipts/receipt-writer.ts'
import { createEnrolments, type EnrolledMachine, type MachineView } from './enrolment.ts'
import { createMachineGrants } from './machine-grants.ts'
import { readEnrolment, readGrantRequest, readReenrolment, readUseRequest, readUseResult } from './machine-requests.ts'
import { createMachineTokens } from './machine-tokens.ts'
import { createMachineUses, type MachineStore } from './machine-uses.ts'

export { isMachineBearer, redactMachineTokens } from './machine-token.ts'

interface MachinesOptions {
  store: MachineStore
  /** Null where there are no passports. */
  passports?: PassportRules | null
  /** Without it, receipts aren't signed. */
  signer?: ReceiptSigner | null
  /** Milliseconds. */
  now?: () => number
}

type OwnerSession = Pick<AccountSession, 'accountId' | 'fresh'>

/**
 * Machines: build jobs and servers that use single API secrets of their owner while nobody is there.
 *
 * Whatever is refused leaves nothing behind. Each body is what the owner or the machine sent.
 */
export class Machines {
  readonly #db
  readonly #now
  readonly #tokens
  readonly #enrolments
  readonly #grants
  readonly #uses

  constructor({ store, passports = null, signer = null, now = Date.now }: MachinesOptions) {
    this.#db = store.db
    this.#now = now
    this.#tokens = createMachineTokens(store.db)
    this.#enrolments = createEnrolments(store.db, this.#tokens)
    this.#grants = createMachineGrants(store.db, this.#enrolments)
    this.#uses = createMachineUses({ store, passports, signer, now, tokens: this.#tokens, grants: this.#grants })
  }

  // For the owner

  /** To be called before a machine gets its key: those that were revoked long ago may have to go. */
  makeRoom(session: OwnerSession) {
    assertMayManage(session)
    return this.#enrolments.makeRoom(session.accountId)
  }

  /** Enrols a machine. Its token leaves the server this once. */
  create(session: OwnerSession, body: unknown): EnrolledMachine {
    assertMayManage(session)
    const enrolment = readEnrolment(body)
    return this.#store(session, body, (now) => this.#enrolments.enrol(session.accountId, enrolment, now))
  }

  /** Returns the account's machines, newest first. Those that were revoked are included. */
  list(session: Pick<OwnerSession, 'accountId'>): MachineView[] {
    return [...this.views(session)]
  }

  /** The same, one after the other. */
  views({ accountId }: Pick<OwnerSession, 'accountId'>): Iterable<MachineView> {
    return this.#enrolments.list(accountId)
  }

  /** The machine keeps what it has seen, so the owner is advised to change those secrets. */
  revoke(session: OwnerSession, machineUid: string) {
    assertMayManage(session)
    this.#write((now) => this.#enrolments.revoke(session.accountId, machineUid, now))
    return { machineUid, rotateAdvised: true }
  }

  /** Lets the machine use one item, or never. */
  grant(session: OwnerSession, machineUid: string, itemId: string, body: unknown) {
    assertMayManage(session)
    const request = readGrantRequest(itemId, body)
    return this.#store(session, body, (now) => this.#grants.put(session.accountId, machineUid, itemId, request, now))
  }

  deleteGrant(session: OwnerSession, machineUid: string, itemId: string) {
    assertMayManage(session)
    assertOpaqueId(itemId, 'itemId')
    this.#write((now) => this.#grants.revoke(session.accountId, machineUid, itemId, now))
    return { revoked: true }
  }

  /** Gives a machine a new key, and with it a new uid and a new token. It has to be granted its items again. */
  reenrol(session: OwnerSession, machineUid: string, body: unknown): EnrolledMachine {
    assertMayManage(session)
    const publicKeyRecord = readReenrolment(body)
    return this.#store(session, body, (now) =>
      this.#enrolments.reenrol(session.accountId, machineUid, publicKeyRecord, now),
    )
  }

  // For the machine

  /** Returns the machine behind a token that works, or refuses. */
  authenticate(bearer: unknown): MachinePrincipal {
    return this.#tokens.authenticate(bearer, this.#now())
  }

  /** Makes one use. */
  use(machine: MachinePrincipal, body: unknown): MachineUse {
    const request = readUseRequest(body)
    return this.#write(() => this.#uses.use(machine, request))
  }

  /** Closes a use with its receipt. */
  result(machine: MachinePrincipal, handle: string, body: unknown): ServerReceipt {
    const result = readUseResult(body)
    return this.#write(() => this.#uses.report(machine, handle, result))
  }

  /** Stores what the owner has sent about a machine. */
  #store<T>({ accountId }: OwnerSession, body: unknown, work: (now: number) => T): T {
    assertMayStoreMore(this.#db, accountId, OWNER)
    const stored = this.#write(work)
    countRecord(this.#db, accountId, OWNER, JSON.stringify(body))
    return stored
  }

  #write<T>(work: (now: number) => T): T {
    return immediate(this.#db, () => work(this.#now()))
  }
}

function assertMayManage(session: OwnerSession) {
  requireFresh(session, 'sign in again to manage a machine')
}
