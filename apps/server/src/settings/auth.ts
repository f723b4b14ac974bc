/**
 * How callers prove who they are.
 *
 * `authFromEnv` checks the settings in a fixed order and stops at the first fault with a message that names the
 * setting. The agents' switches come before the mode, so a wrong one stops the start-up in every mode.
 */
import { type Environment, isExactHttpsOrigin, switchFromEnv } from './environment.ts'

export interface AuthConfig {
  /** Every caller shows the one development token and says which user it is. */
  mode: 'dev-token'
  token: string
  /** Believes the addresses and protocols that a proxy in front reports; absent counts as no. */
  trustProxy?: boolean
  /** Lets a person's session make the older calls on behalf of an agent; absent counts as yes. */
  agentLegacyUserReserve?: boolean
  production?: boolean
  remoteMcp?: boolean
}

export async function authFromEnv(env: Environment = process.env): Promise<AuthConfig> {
  if (remoteMcpEnabled(env) && !isExactHttpsOrigin(env.PUBLIC_ORIGIN)) {
    throw new Error('PUBLIC_ORIGIN must be the exact HTTPS origin when TAVRA_REMOTE_MCP=1')
  }
  agentCredentialIssueFromEnv(env)
  const agentLegacyUserReserve = switchFromEnv(env, 'ORVANE_TAVRA_AGENT_LEGACY_USER_RESERVE') ?? true
  const production = env.NODE_ENV === 'production'

  const mode = env.ORVANE_TAVRA_AUTH || 'accounts'
  if (mode === 'dev-token') {
    return { mode, token: devTokenFromEnv(env), agentLegacyUserReserve, production, remoteMcp: false }
  }
  if (mode !== 'accounts') throw new Error(`unknown ORVANE_TAVRA_AUTH: ${mode}`)
  throw new Error('ORVANE_TAVRA_AUTH=accounts is not available yet: use dev-token in development')
}

function devTokenFromEnv(env: Environment): string {
  if (env.NODE_ENV !== 'development' && env.NODE_ENV !== 'test') {
    throw new Error('ORVANE_TAVRA_AUTH=dev-token is not allowed outside development/test')
  }
  if (!env.ORVANE_TAVRA_API_TOKEN) throw new Error('ORVANE_TAVRA_AUTH=dev-token needs ORVANE_TAVRA_API_TOKEN')
  return env.ORVANE_TAVRA_API_TOKEN
}

export function remoteMcpEnabled(env: Environment): boolean {
  return switchFromEnv(env, 'TAVRA_REMOTE_MCP') ?? false
}

/** Whether agents may be given credentials. In production that has to be asked for. */
export function agentCredentialIssueFromEnv(env: Environment): boolean {
  return switchFromEnv(env, 'ORVANE_TAVRA_AGENT_CREDENTIALS') ?? env.NODE_ENV !== 'production'
}
