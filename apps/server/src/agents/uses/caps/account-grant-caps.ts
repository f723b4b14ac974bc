/**
 * The owner's limits on all agents of an account: what they spend together in a day, and how often each of them may use
 * something in a minute.
 *
 * Every use passes here once, in the transaction that counts it. What it costs is charged to the account, to its grant
 * and to every grant that this one was handed on from. So nobody gets around a limit by handing a grant on.
 */
import {
  type AccessGrant,
  approvalIsFor,
  useUnder,
  type VaultApproval,
  type VaultUse,
} from '@orvane-tavra/agent-broker'
import type { AccountGrantLimits } from '@orvane-tavra/web-core/records'
import { assertSpendCents } from '../../../validate/agent-records/grant-spend.ts'
import { createAccountLimits } from '../../access/limits/account-limits.ts'
import { createAgentSpeed } from '../../access/limits/agent-speed.ts'
import { type AccountDay, createSpendMeters } from '../../access/limits/spend-meters.ts'
import type { AgentStore } from '../agent-store.ts'
import type {
  AccountCapOptions,
  AccountCaps,
  Reservation,
  ReservationRequest,
} from '../reservation/reservation-types.ts'
import type { AccountCapCode, AccountCapRefusal } from './account-cap-refusal.ts'
import { type PricedUse, recordRefusal, recordRefusalOfPaused } from './refusal-record.ts'
import { createStepUpApprovals, hasGivenWay } from './step-up-approvals.ts'

/** A grant to which a use is charged, and what was already charged to it today. */
interface GrantBudget {
  grant: AccessGrant
  spentCents: number
}

export class AccountGrantCaps implements AccountCaps {
  readonly #store: AgentStore
  readonly #limits
  readonly #meters
  readonly #speed
  readonly #stepUps

  constructor(store: AgentStore) {
    this.#store = store
    this.#limits = createAccountLimits(store.db)
    this.#meters = createSpendMeters(store.db)
    this.#speed = createAgentSpeed(store.db)
    this.#stepUps = createStepUpApprovals(store)
  }

  limits(accountId: string): AccountGrantLimits {
    return this.#limits.get(accountId)
  }

  /** `wanted` is what the owner sent. */
  setLimits(accountId: string, wanted: unknown): AccountGrantLimits {
    return this.#limits.set(accountId, wanted)
  }

  /**
   * Charges one use, or throws an `AccountCapRefusal` and charges nothing. The caller must commit such a refusal: its
   * receipt, the pause of the agent and the request to the owner are already written.
   */
  reserve(
    grant: AccessGrant,
    request: ReservationRequest,
    options: Pick<AccountCapOptions, 'now'> & Partial<AccountCapOptions>,
  ): Reservation['accountCap'] {
    if (!this.#store.db.isTransaction) throw new Error('account caps require the grant transaction')
    const { ownerUserId: accountId, agentId, spendPerUseCents: costCents = 0 } = grant
    const { lineage = [grant], intentSummary = null, ...context } = options
    const limits = this.limits(accountId)
    const account = this.#meters.accountDay(accountId, options.now)
    const { now } = account
    const use = useUnder(grant, { ...request, inputSummary: { ...intentSummary } })
    const priced: PricedUse = { ...context, grant, use, now, costCents }

    assertSpendCents(costCents)
    const budgets = lineage.map((link) => this.#budgetOf(link, account.day))
    this.#meters.saveAccountDay(accountId, account)
    this.#speed.forgetOldUses(accountId, now)

    const pausedAt = this.#speed.pausedAt(accountId, agentId)
    const isPaused = pausedAt !== null
    const stepUps = isPaused ? this.#stepUps.listOpen(accountId, agentId) : []
    const approved = findApproved(stepUps, use)
    const isTooFast = isPaused ? !approved : this.#speed.countUses(accountId, agentId, now) >= limits.agentUsesPerMinute
    if (isTooFast) throw isPaused ? this.#keepPaused(priced, stepUps, pausedAt) : this.#pause(priced)
    const exceeded = exceededLimit(costCents, limits.dailySpendLimitCents - account.spentCents, budgets)
    if (exceeded) throw recordRefusal(this.#store, priced, exceeded)

    if (approved) this.#resume(priced, approved, stepUps)
    this.#charge(priced, account, budgets)
    this.#speed.addUse(accountId, agentId, now)
    return { spendCents: costCents, currency: 'AUD', stepUpApprovalId: approved?.id ?? null }
  }

  /** Whether the agent is paused, and its owner would have to be asked about this use for the first time. */
  asksForMore(use: VaultUse): boolean {
    const { ownerUserId: accountId, agentId } = use
    const pausedAt = this.#speed.pausedAt(accountId, agentId)
    if (pausedAt === null || this.#stepUps.findGivenWay(use, pausedAt)) return false
    return !this.#stepUps.listOpen(accountId, agentId).some((stepUp) => approvalIsFor(stepUp, use))
  }

  /**
   * To be called before the owner's answer is stored. Their page may still show a request of a paused agent that has given
   * way to another one: their answer counts while the pause lasts.
   */
  letOwnerAnswer(accountId: string, approvalId: string, now: number) {
    const asked = this.#store.getAgentApproval(accountId, approvalId)
    const pausedAt = asked && this.#speed.pausedAt(accountId, asked.agentId)
    if (pausedAt !== null && hasGivenWay(asked!, pausedAt)) this.#stepUps.takeUpAgain(asked!, now)
  }

  #budgetOf(grant: AccessGrant, day: string): GrantBudget {
    if (grant.dailySpendLimitCents !== undefined) assertSpendCents(grant.dailySpendLimitCents)
    return { grant, spentCents: this.#meters.grantSpentOn(day, grant) }
  }

  #pause(priced: PricedUse): AccountCapRefusal {
    const { use, now } = priced
    this.#speed.pause(use.ownerUserId, use.agentId, now)
    return recordRefusal(this.#store, priced, 'agent_velocity_paused', this.#stepUps.ask(use, now))
  }

  /** Asks the owner about this use, unless that waits already. At most one request of a paused agent waits. */
  #keepPaused(priced: PricedUse, stepUps: readonly VaultApproval[], pausedAt: number): AccountCapRefusal {
    const { use, now } = priced
    const pending = stepUps.filter(({ status }) => status === 'pending')
    const waiting = pending.find((stepUp) => approvalIsFor(stepUp, use))
    if (waiting) return recordRefusalOfPaused(this.#store, priced, waiting)

    this.#stepUps.withdraw(pending, now)
    const before = this.#stepUps.findGivenWay(use, pausedAt)
    if (before) return recordRefusalOfPaused(this.#store, priced, this.#stepUps.takeUpAgain(before, now))
    return recordRefusalOfPaused(this.#store, priced, this.#stepUps.ask(use, now), { isNew: true })
  }

  #resume({ grant, now }: PricedUse, approved: VaultApproval, stepUps: readonly VaultApproval[]) {
    this.#store.consumeAgentApproval(grant.ownerUserId, approved.id)
    // Any other one could end a later pause that the owner hasn't been asked about.
    const others = stepUps.filter((stepUp) => stepUp !== approved)
    this.#stepUps.withdraw(others, now)
    this.#speed.resume(grant.ownerUserId, grant.agentId)
  }

  #charge({ grant, costCents }: PricedUse, account: AccountDay, budgets: readonly GrantBudget[]) {
    this.#meters.saveAccountDay(grant.ownerUserId, { ...account, spentCents: account.spentCents + costCents })
    // Grants without a limit are charged too: the owner may give them one later in the day.
    for (const { grant: link, spentCents } of budgets) {
      this.#meters.saveGrantDay(link, account.day, spentCents + costCents)
    }
  }
}

function findApproved(stepUps: readonly VaultApproval[], use: VaultUse): VaultApproval | undefined {
  return stepUps.find((stepUp) => stepUp.status === 'approved' && approvalIsFor(stepUp, use))
}

/** Returns which limit the cost goes beyond. A use that costs nothing is within every limit. */
function exceededLimit(
  costCents: number,
  accountLeftCents: number,
  budgets: readonly GrantBudget[],
): AccountCapCode | null {
  if (costCents === 0) return null
  if (costCents > accountLeftCents) return 'account_daily_spend_limit'
  const isBeyond = ({ grant: { dailySpendLimitCents = Number.POSITIVE_INFINITY }, spentCents }: GrantBudget) =>
    costCents > dailySpendLimitCents - spentCents
  return budgets.some(isBeyond) ? 'grant_daily_spend_limit' : null
}
