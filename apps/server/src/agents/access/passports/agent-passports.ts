import type { TargetType, VaultOperation } from '@orvane-tavra/agent-broker'
import { effectiveMode, type PassportMode } from '@orvane-tavra/passport-spec'
import type { PassportVersion, SavedPassport } from '@orvane-tavra/web-core/records'
import { AuthError } from '../../../http/auth-error.ts'
import type { AccountSession } from '../../../http/callers.ts'
import { AccessDeniedError } from '../../../lib/refusals.ts'
import { finish, type Steps } from '../../../lib/steps.ts'
import { findVaultId } from '../../../records/targets.ts'
import type { AgentCredentials } from '../credentials/agent-credentials.ts'
import type { PassportRules } from '../decision/decision-lookups.ts'
import type { AgentGrants } from '../grants/grant-store.ts'
import { createDenials, type Denial } from './denials.ts'
import { createPassportVersions, type NewestVersion } from './passport-versions.ts'
import { readSaveRequest } from './saving/passport-request.ts'
import { createPassportSaving } from './saving/save-passport.ts'

interface AgentPassportsOptions {
  store: AgentGrants
  credentials: AgentCredentials
  now?: () => number
}

/**
 * Passports: what the owner lets each install of an agent use without asking, only after asking, or never.
 *
 * Every change makes a new version, and the newest one counts.
 */
export class AgentPassports implements PassportRules {
  readonly #db
  readonly #credentials
  readonly #versions
  readonly #denials
  readonly #save

  constructor({ store, credentials, now = Date.now }: AgentPassportsOptions) {
    // A save writes both, all or nothing.
    if (credentials.db !== store.db) throw new Error('passport grants and bindings must share one database')
    this.#db = store.db
    this.#credentials = credentials
    this.#versions = createPassportVersions(store.db)
    this.#denials = createDenials(store.db)
    this.#save = createPassportSaving({ store, credentials, versions: this.#versions, denials: this.#denials, now })
  }

  // For the owner

  /** Returns every version, the oldest first. Those of a retired install can still be read. */
  list(accountId: string, agentUid: string): PassportVersion[] {
    return JSON.parse([...this.listText(accountId, agentUid)].join('')).records
  }

  /** Returns the same as JSON text in pieces: the list can be too long to send in one go. */
  listText(accountId: string, agentUid: string) {
    if (!this.#credentials.install(accountId, agentUid)) throw new AccessDeniedError()
    return this.#versions.listText(accountId, agentUid)
  }

  /** Returns the new version, or the newest one when its rows are the same. */
  save(session: AccountSession | null, agentUid: string, body: unknown): SavedPassport {
    return finish(this.saveInSteps(session, agentUid, body))
  }

  /** The same for a passport that can be large. */
  saveInSteps(session: AccountSession | null, agentUid: string, body: unknown): Steps<SavedPassport> {
    if (!session) throw new AuthError('a signed-in person must change a passport', 403, 'forbidden_principal')
    return this.#save(session, agentUid, readSaveRequest(body))
  }

  // For the decision about a use

  effectiveMode(
    accountId: string,
    agentUid: string,
    operation: VaultOperation,
    targetType: TargetType,
    targetId: string,
  ): PassportMode | null {
    const isItem = targetType === 'item'
    const vaultId = isItem ? (findVaultId(this.#db, accountId, { type: 'item', id: targetId }) ?? null) : targetId
    if (this.denial(accountId, agentUid, operation, targetType, targetId, vaultId)) return 'never'
    const latest = this.latest(accountId, agentUid)
    return latest && effectiveMode(latest.rows, { operation, targetType, targetId, vaultId })
  }

  /** Returns the refusal that covers the target, or null. */
  denial(
    accountId: string,
    agentUid: string,
    operation: VaultOperation,
    targetType: TargetType,
    targetId: string,
    vaultId: string | null,
  ): Denial | null {
    return this.#denials.find(accountId, agentUid, { operation, targetType, targetId, vaultId })
  }

  latest(accountId: string, agentUid: string): NewestVersion | null {
    return this.#versions.newest(accountId, agentUid)
  }
}
