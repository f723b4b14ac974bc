import type { IncomingMessage } from 'node:http'
import type { AccountService } from '../accounts/account-service.ts'
import { isAgentBearer } from '../agents/access/credentials/agent-credentials.ts'
import { isMachineBearer, type Machines } from '../agents/machines/machines.ts'
import { AuthError } from '../http/auth-error.ts'
import { bearerOf } from '../http/bearer.ts'
import type { Principal } from '../http/callers.ts'
import { sameText } from '../lib/tokens.ts'
import { assertOpaqueId } from '../validate/checks.ts'
import type { AuthConfig } from './auth-config.ts'

/**
 * Returns who is calling, or throws when the request has no valid proof. Agents are refused unless they are allowed.
 * Without `machines` no machine is known.
 */
export function authenticate(
  request: IncomingMessage,
  auth: AuthConfig,
  machines: Machines | null,
  { allowAgent = false } = {},
): Principal {
  const userId = request.headers['x-orvane-tavra-user']
  if (auth.mode === 'accounts') {
    const principal = holderOf(bearerOf(request), auth.accounts, machines)
    if (userId !== undefined && userId !== principal.userId) throw new AuthError()
    if (principal.kind === 'agent' && !allowAgent) {
      throw new AuthError("agent credentials can't use this route", 403, 'forbidden_principal')
    }
    return principal
  }
  if (!sameText(request.headers.authorization ?? '', `Bearer ${auth.token}`)) throw new AuthError()
  assertOpaqueId(userId, 'x-orvane-tavra-user')
  return { kind: 'user', userId, session: null }
}

/** Returns whose bearer token this is. The tokens of agents and machines are never tried as a session. */
function holderOf(bearer: string, accounts: AccountService, machines: Machines | null): Principal {
  if (isMachineBearer(bearer)) {
    if (!machines) throw new AuthError()
    return machines.authenticate(bearer)
  }
  if (isAgentBearer(bearer)) {
    const { accountId, ...agent } = accounts.agentCredentials.authenticate(bearer)
    return { kind: 'agent', userId: accountId, ...agent, session: null }
  }
  const session = accounts.authenticate(bearer)
  return { kind: 'user', userId: session.accountId, session }
}
