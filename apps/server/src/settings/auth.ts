/**
 * How callers prove who they are.
 *
 * `authFromEnv` checks the settings in a fixed order and stops at the first fault with a message that names the
 * setting. The agents' switches come before the mode, so a wrong one stops the start-up in every mode.
 */
import { AccountService } from '../accounts/account-service.ts'
import type { DevOutbox } from '../accounts/mail/dev-outbox.ts'
import { accountSettingsFromEnv } from '../accounts/settings.ts'
import type { DeletionConfig } from '../accounts-site/deletion/assemble-deletion.ts'
import type { OidcConfig } from '../accounts-site/openid/provider.ts'
import type { CiphertextStore } from '../store/ciphertext-store.ts'
import {
  type AccountsSiteSettings,
  accountsSiteFromEnv,
  type DelegationSettings,
  delegationFromEnv,
} from './accounts-site.ts'
import { type Environment, isExactHttpsOrigin, switchFromEnv } from './environment.ts'
import { localStore } from './local-store.ts'
import { oidcFromEnv, openIdSwitchesFromEnv } from './openid.ts'
import { DATA_FOLDER } from './server-settings.ts'

export type AuthConfig = AccountsAuth | DevTokenAuth

interface AccountsAuth extends CommonAuth {
  /** People sign in to their accounts. */
  mode: 'accounts'
  accounts: AccountService
  /** Where the mail goes while there is no mail provider. */
  devOutbox?: DevOutbox | null
  /** Turns the accounts site's routes on. */
  v1?: AccountsSiteSettings | null
  /** The applications that sign people in through that site. */
  delegation?: DelegationSettings | null
  /** The OpenID Connect provider on that site. */
  oidc?: OidcConfig | null
  /** Deletion across applications. No setting turns it on: a host assembles it. */
  deletion?: DeletionConfig | null
}

interface DevTokenAuth extends CommonAuth {
  /** Every caller shows the one development token and says which user it is. */
  mode: 'dev-token'
  token: string
}

interface CommonAuth {
  /** Believes the addresses and protocols that a proxy in front reports; absent counts as no. */
  trustProxy?: boolean
  /** Lets a person's session make the older calls on behalf of an agent; absent counts as yes. */
  agentLegacyUserReserve?: boolean
  production?: boolean
  remoteMcp?: boolean
}

/** In accounts mode the account service keeps its tables in `store`, by default the one of a standalone server. */
export async function authFromEnv(env: Environment = process.env, store?: CiphertextStore): Promise<AuthConfig> {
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

  const { devOutbox, ...settings } = await accountSettingsFromEnv(env, DATA_FOLDER)
  const v1 = accountsSiteFromEnv(env)
  const openId = openIdSwitchesFromEnv(env)
  const delegation = delegationFromEnv(env, v1, openId)
  const oidc = oidcFromEnv(env, openId, v1, delegation)
  // Last, since it creates tables: by now every setting has been checked.
  const accounts = new AccountService({ store: store ?? localStore(env), ...settings })
  const trustProxy = env.ORVANE_TAVRA_TRUST_PROXY === '1'
  const remoteMcp = remoteMcpEnabled(env)
  return { mode, accounts, devOutbox, v1, delegation, oidc, trustProxy, agentLegacyUserReserve, production, remoteMcp }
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
