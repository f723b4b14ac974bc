import {
  CallbackCredentialRuntime,
  type CallbackRuntimeOptions,
  type CredentialRuntime,
  isPlainObject,
  VaultAgentBroker,
} from '@orvane-tavra/agent-broker'
import { AgentCredentialGovernanceStore, ApiGovernanceStore } from '@orvane-tavra/web-core/agents'
import type { OrvaneTavraApi } from '@orvane-tavra/web-core/api'
import { OrvaneTavraMcpError } from '../errors.ts'
import { assertFunctions } from '../required-functions.ts'
import { textsOf } from '../service/connection-identity.ts'
import type { McpHost } from '../service/mcp-host.ts'
import { OrvaneTavraMcpService } from '../service/mcp-service.ts'
import { type AuthorityCheck, CompanionAuthorityAdapter, type ConnectionContext } from './companion-authority.ts'
import { createOrvaneTavraMcpHost } from './host.ts'
import { type LiveResolverParts, LiveVaultSessionSecretResolver } from './live-secret-resolver.ts'
import { vaultLocked } from './vault-locked.ts'

export * from './companion-authority.ts'
export * from './live-secret-resolver.ts'

export interface CompanionOptions extends LiveResolverParts, Omit<CallbackRuntimeOptions, 'id'> {
  /** The client on the owner's own session. Its user is the account whose vault is open. */
  api: OrvaneTavraApi
  /** A client with this companion's own agent credential. Without it, uses go through the owner's session. */
  agentApi?: OrvaneTavraApi | null
  /** Returns the agent connection that is being served. */
  getConnectionContext: () => ConnectionContext | Promise<ConnectionContext>
  /** Says at each use whether the connection may still make it. */
  recheckAuthority: AuthorityCheck
  /** Passes an agent's request for access on to the owner. */
  requestAccess?: McpHost['requestAccess'] | null
  getWebMcpTools?: McpHost['getWebMcpTools'] | null
  getProfile?: McpHost['getProfile'] | null
  /** Takes the place of `injectLogin` and `injectApiSecret`. */
  runtime?: CredentialRuntime | null
  clock?: () => Date
  idFactory?: () => string
  /** How long an agent can resume a use that waits for the owner. The server asks them for ten minutes at most. */
  handleTtlMs?: number
}

/**
 * Builds what answers agents beside an unlocked vault, for one account.
 *
 * It keeps neither the session nor the connection: each is read whenever it is needed. So a lock holds from the next step
 * on, and after the next unlock the same companion works again.
 */
export function createUnlockedOrvaneTavraMcpCompanion(options: CompanionOptions) {
  const { api, agentApi, getSession, getConnectionContext, recheckAuthority, clock, idFactory, handleTtlMs } = options
  if (!isPlainObject(api)) throw new TypeError('api is required')
  assertFunctions(options, ['getSession', 'getRemote', 'getConnectionContext', 'recheckAuthority'])

  async function currentContext(): Promise<ConnectionContext> {
    if (!getSession()) throw vaultLocked()
    const context = await getConnectionContext()
    if (!isPlainObject(context)) {
      throw new OrvaneTavraMcpError('AUTH_REQUIRED', 'Orvane Tavra trusted connection context is unavailable')
    }
    if (context.initiatingUserId !== api.userId) {
      throw new OrvaneTavraMcpError(
        'AUTH_CONTEXT_INVALID',
        'Orvane Tavra connection owner does not match the unlocked account',
      )
    }
    // A missing scope stays missing. An empty copy would be refused for its ids, which tells nobody what is wrong.
    const scope = isPlainObject(context.scope) ? { ...context.scope } : context.scope
    return { ...context, scope, effectiveCapabilities: textsOf(context.effectiveCapabilities) }
  }

  const governance = agentApi
    ? new AgentCredentialGovernanceStore(agentApi, { idFactory, clock })
    : new ApiGovernanceStore(api, { idFactory, clock })
  const { getRemote, ownerPrivateIdentity, onRemoteChanged, getRecipientPins } = options
  const secretResolver = new LiveVaultSessionSecretResolver({
    getSession,
    api,
    getRemote,
    ownerPrivateIdentity,
    onRemoteChanged,
    getRecipientPins,
  })
  const { injectLogin, injectApiSecret } = options
  const runtime =
    options.runtime ?? new CallbackCredentialRuntime({ id: 'orvane-tavra-mcp-companion', injectLogin, injectApiSecret })
  const authority = new CompanionAuthorityAdapter({ getCurrentContext: currentContext, getSession, recheckAuthority })
  const broker = new VaultAgentBroker({ governance, authority, secretResolver, runtime, clock, idFactory })

  const host = createOrvaneTavraMcpHost({
    api,
    grantReadApi: agentApi ?? api,
    getProfile: options.getProfile ?? (() => ({ id: api.userId })),
    getTrustedContextSeed: currentContext,
    requestAccess: options.requestAccess ?? refuseAccessRequest,
    getWebMcpTools: options.getWebMcpTools,
  })
  const service = new OrvaneTavraMcpService({ broker, host, clock, idFactory, handleTtlMs })
  const isUnlocked = () => Boolean(getSession())
  return { service, broker, host, governance, authority, secretResolver, runtime, isUnlocked }
}

function refuseAccessRequest(): never {
  throw new OrvaneTavraMcpError('REQUEST_ACCESS_UNAVAILABLE', 'Orvane Tavra access requests are unavailable')
}
