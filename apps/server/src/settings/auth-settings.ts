/**
 * The settings by which callers prove who they are.
 *
 * They are checked in a fixed order, and the first fault stops the start with a message that names the setting. The
 * switches for agents are checked before the mode, so a wrong switch stops the start in every mode. Only the one for
 * signed uses is read in accounts mode alone.
 */
import type { AccountsAuth, AuthConfig, DevTokenAuth } from '../api/auth-config.ts'
import { type Environment, isExactHttpsOrigin, switchFromEnv } from '../lib/environment.ts'
import type { CiphertextStore } from '../store/ciphertext-store.ts'
import type { SecretsPlace } from './account-secrets.ts'
import { type AccountSettings, accountSettingsFromEnv, assertAccountSecrets } from './account-settings.ts'
import { accountsSiteFromEnv, delegationFromEnv } from './accounts-site-settings.ts'
import { agentApprovalCategoriesMode, strictAgentShieldMode } from './agent-settings.ts'
import { localStore, lookAtDatabase } from './local-store.ts'
import { oidcFromEnv, openIdSwitchesFromEnv } from './openid-settings.ts'
import { useIntentV2FromEnv } from './signed-use-settings.ts'
import { WholeAccountService } from './whole-account-service.ts'

export type AuthSettings =
  | DevTokenAuth
  | (Omit<AccountsAuth, 'accounts'> & {
      accountSettings: Omit<AccountSettings, 'devOutbox'> & { agentCredentialIssue: boolean }
    })

/** In accounts mode `store` holds the accounts. By default it is this process's one default store. */
export async function authFromEnv(env: Environment = process.env, store?: CiphertextStore): Promise<AuthConfig> {
  const settings = await lookAtDatabase(env, store, (db) => authSettingsFromEnv(env, { db }))
  if (settings.mode === 'dev-token') return settings
  // Opened only after all settings are checked, so that a wrong setting never creates a database.
  return createAuth(settings, store ?? localStore(env))
}

/** Checks all settings, and changes nothing in the database. */
export async function authSettingsFromEnv(env: Environment, place: SecretsPlace): Promise<AuthSettings> {
  const remoteMcp = remoteMcpEnabled(env)
  if (remoteMcp && !isExactHttpsOrigin(env.PUBLIC_ORIGIN)) {
    throw new Error('PUBLIC_ORIGIN must be the exact HTTPS origin when TAVRA_REMOTE_MCP=1')
  }
  // Connecting an agent through the hosted endpoint creates a credential.
  const agentCredentialIssue = agentCredentialIssueFromEnv(env) || remoteMcp
  const agentSwitches = {
    agentLegacyUserReserve: switchFromEnv(env, 'ORVANE_TAVRA_AGENT_LEGACY_USER_RESERVE') ?? true,
    agentShieldRequireApproval: strictAgentShieldMode(env),
    agentApprovalCategories: agentApprovalCategoriesMode(env),
  }
  const production = env.NODE_ENV === 'production'

  const mode = env.ORVANE_TAVRA_AUTH || 'accounts'
  if (mode === 'dev-token') {
    return { mode, token: devTokenFromEnv(env), ...agentSwitches, production, remoteMcp: false }
  }
  if (mode !== 'accounts') throw new Error(`unknown ORVANE_TAVRA_AUTH: ${mode}`)

  const { devOutbox, ...secrets } = await accountSettingsFromEnv(env, place)
  const v1 = accountsSiteFromEnv(env)
  const openId = openIdSwitchesFromEnv(env)
  const delegation = delegationFromEnv(env, v1, openId)
  const oidc = oidcFromEnv(env, openId, v1, delegation)
  assertAccountSecrets(secrets)
  const accountSettings = { ...secrets, agentCredentialIssue }
  const trustProxy = env.ORVANE_TAVRA_TRUST_PROXY === '1'
  const site = { v1, delegation, ...(oidc && { oidc }) }
  const useIntentV2 = useIntentV2FromEnv(env)
  const hosted = { remoteMcp, publicOrigin: remoteMcp ? env.PUBLIC_ORIGIN : null }
  return { mode, accountSettings, devOutbox, ...site, trustProxy, ...agentSwitches, useIntentV2, production, ...hosted }
}

export function createAuth(settings: AuthSettings, store: CiphertextStore, now?: () => number): AuthConfig {
  if (settings.mode === 'dev-token') return settings
  const { accountSettings, ...auth } = settings
  return { ...auth, accounts: new WholeAccountService({ store, now, ...accountSettings }) }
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

/** Whether agents may be given credentials. In production only when the setting says so. */
export function agentCredentialIssueFromEnv(env: Environment): boolean {
  return switchFromEnv(env, 'ORVANE_TAVRA_AGENT_CREDENTIALS') ?? env.NODE_ENV !== 'production'
}
