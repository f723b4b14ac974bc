import type { AuthorityAdapter, AuthorityDecision, AuthorityRequest } from '@orvane-tavra/agent-broker'
import type { VaultSession } from '@orvane-tavra/web-core/vault'
import { assertFunctions } from '../required-functions.ts'
import { type ConnectionIdentity, isSameConnection, textsOf } from '../service/connection-identity.ts'
import { VAULT_LOCKED } from './vault-locked.ts'

/** What a connection needs to be allowed to use credentials. */
export const USE_CAPABILITY = 'vault.use'

/** The agent connection that is being served, as the program around the companion knows it. */
export interface ConnectionContext extends ConnectionIdentity {
  /** Names the state of the connection's authority. */
  authorityRevision?: unknown
}

/** Whether the program around the companion allows a use now. */
export interface AuthorityAnswer {
  allowed: boolean
  /** Names what it has looked at. */
  revision?: unknown
  reason?: string
}

export type AuthorityCheck = (
  request: Omit<AuthorityRequest, 'context'> & {
    /** The connection as it is now. */
    context: ConnectionContext
    /** The connection as it was when the use was asked for. */
    requestedContext: AuthorityRequest['context']
  },
) => AuthorityAnswer | Promise<AuthorityAnswer>

export interface CompanionAuthorityParts {
  getCurrentContext: () => ConnectionContext | Promise<ConnectionContext>
  /** Returns nothing while the vault is locked. */
  getSession: () => VaultSession | null | undefined
  recheckAuthority: AuthorityCheck
  requiredCapability?: string
}

/**
 * Says whether the connection may still use a credential. Since that can change while the owner is being asked, everything
 * is read anew each time. Whatever fails here is a refusal.
 */
export class CompanionAuthorityAdapter implements AuthorityAdapter {
  readonly #parts

  constructor(parts: CompanionAuthorityParts) {
    assertFunctions(parts, ['getCurrentContext', 'getSession', 'recheckAuthority'])
    this.#parts = parts
  }

  async recheck({ context: requestedContext, ...request }: AuthorityRequest): Promise<AuthorityDecision> {
    const { getCurrentContext, getSession, recheckAuthority, requiredCapability = USE_CAPABILITY } = this.#parts
    let context: ConnectionContext
    try {
      if (!getSession()) return { allowed: false, revision: 'vault-locked', reason: VAULT_LOCKED }
      context = { ...(await getCurrentContext()) }
    } catch {
      return { allowed: false, revision: 'context-unavailable', reason: 'trusted connection context is unavailable' }
    }
    const revisionOr = (fallback: string) => String(context.authorityRevision ?? fallback)
    if (!isSameConnection(context, requestedContext)) {
      const revision = revisionOr('principal-changed')
      return { allowed: false, revision, reason: 'authenticated Orvane Tavra connection changed' }
    }

    const effectiveCapabilities = textsOf(context.effectiveCapabilities)
    const refused = (revision: string, reason: string) => ({ allowed: false, revision, reason, effectiveCapabilities })
    if (request.operation !== 'USE') return refused(revisionOr('use-only'), 'Orvane Tavra MCP is USE-only')
    if (!effectiveCapabilities.includes(requiredCapability)) {
      return refused(revisionOr('capability-denied'), 'current connection does not permit credential use')
    }
    let answer: AuthorityAnswer
    try {
      answer = await recheckAuthority({ ...request, context, requestedContext })
    } catch {
      return refused(revisionOr('authority-error'), 'current authority check failed')
    }
    if (answer?.allowed !== true) {
      const revision = String(answer?.revision ?? revisionOr('authority-denied'))
      return refused(revision, answer?.reason ?? 'current authority denied this credential operation')
    }
    return { allowed: true, revision: String(answer.revision ?? revisionOr('orvane-tavra-mcp')), effectiveCapabilities }
  }
}
