/** The settings of the OpenID Connect provider, and of the tokens that it issues for outside resource servers. */
import { createPrivateKey, type KeyObject } from 'node:crypto'
import { readFileSync } from 'node:fs'
import type { AccountsSiteSettings } from '../accounts-site/authority-v1.ts'
import type { DelegationSettings } from '../accounts-site/back-channel/back-channel-server.ts'
import { type ClientRegistry, loadClientRegistry } from '../accounts-site/clients/client-registry.ts'
import type { OidcConfig } from '../accounts-site/openid/provider.ts'
import { assertSigningKey, createOidcSigner, isKeyId, type OidcSigner } from '../accounts-site/openid/signer.ts'
import { loadOAuthResources } from '../accounts-site/resource-tokens/resources-file.ts'
import { type Environment, switchFromEnv } from '../lib/environment.ts'

/** Whether the provider and its tokens for resource servers are on. That decides what the clients file may hold. */
export interface OpenIdSwitches {
  /**
   * When on, `delegationFromEnv` also accepts a clients file without any delegation settings.
   */
  oidc: boolean
  /**
   * As read by `openIdSwitchesFromEnv`, this is never true while `oidc` is false.
   */
  oauthResources: boolean
}

export function openIdSwitchesFromEnv(env: Environment): OpenIdSwitches {
  const oidc = switchFromEnv(env, 'ORVANE_TAVRA_OIDC') ?? false
  // Key settings beside a switch that is off or absent stop the start, so a forgotten switch
  // doesn't go unnoticed. Empty ones count as unset.
  if (!oidc && (env.ORVANE_TAVRA_OIDC_KEY_FILE || env.ORVANE_TAVRA_OIDC_KEY_ID)) {
    throw new Error('ORVANE_TAVRA_OIDC_KEY_FILE and ORVANE_TAVRA_OIDC_KEY_ID need ORVANE_TAVRA_OIDC=1')
  }
  const resourcesFile = env.ORVANE_TAVRA_OAUTH_RESOURCES_FILE
  // Unlike the name of the clients file, an empty text isn't taken as absent here. Only an
  // undefined setting leaves the resources off.
  if (resourcesFile === '') throw new Error('ORVANE_TAVRA_OAUTH_RESOURCES_FILE must not be empty')
  const oauthResources = resourcesFile !== undefined
  if (oauthResources && !oidc) throw new Error('ORVANE_TAVRA_OAUTH_RESOURCES_FILE needs ORVANE_TAVRA_OIDC=1')
  return { oidc, oauthResources }
}

/** Null while the provider is off. */
export function oidcFromEnv(
  env: Environment,
  switches: OpenIdSwitches,
  site: AccountsSiteSettings | null,
  delegation: DelegationSettings | null,
): OidcConfig | null {
  if (!switches.oidc) return null
  if (!site) {
    throw new Error(
      'ORVANE_TAVRA_OIDC=1 needs the v1 routes (ORVANE_TAVRA_ACCOUNTS_ORIGIN as the issuer and ORVANE_TAVRA_V1_CSRF_KEY_FILE)',
    )
  }
  const signer = oidcSignerFromEnv(env)
  if (!signer) {
    throw new Error('ORVANE_TAVRA_OIDC=1 needs both ORVANE_TAVRA_OIDC_KEY_FILE and ORVANE_TAVRA_OIDC_KEY_ID')
  }
  // The registry of delegation already holds the relying parties of the same clients file, so it
  // is reused. Delegation to Mirel alone carries none, and then one is loaded here.
  const registry = delegation?.registry ?? registryWithoutDelegation(env, switches)
  // This has to follow the registry, whose introspection clients the loader takes.
  const resources = switches.oauthResources
    ? loadOAuthResources(env.ORVANE_TAVRA_OAUTH_RESOURCES_FILE!, registry.introspectionClients!)
    : null
  // No relying party is needed while tokens are issued for resource servers. Without either, the
  // provider would have nobody to serve.
  if (registry.oidcClients!.size === 0 && !resources) {
    throw new Error('ORVANE_TAVRA_OIDC=1 needs at least one oidc client in ORVANE_TAVRA_CLIENTS_FILE')
  }
  return { issuer: site.origin, registry, signer, ...(resources && { resources }) }
}

/** Null while neither of its settings is set. */
export function oidcSignerFromEnv(env: Environment): OidcSigner | null {
  const { ORVANE_TAVRA_OIDC_KEY_FILE: keyFile, ORVANE_TAVRA_OIDC_KEY_ID: keyId } = env
  // Null leaves the message to the caller, which knows that the switch is what demands the pair.
  if (!keyFile && !keyId) return null
  if (!keyFile || !keyId) {
    throw new Error('the OIDC provider needs both ORVANE_TAVRA_OIDC_KEY_FILE and ORVANE_TAVRA_OIDC_KEY_ID')
  }
  // The file comes before the key id, so when both are wrong the fault of the file is reported.
  const privateKey = readSigningKey(keyFile)
  if (!isKeyId(keyId)) {
    throw new Error('ORVANE_TAVRA_OIDC_KEY_ID must be 1-128 characters of A-Z, a-z, 0-9, . _ : -')
  }
  return createOidcSigner({ privateKey, keyId })
}

function readSigningKey(path: string): KeyObject {
  let pem: Buffer
  try {
    // Read apart from the parsing below, so that a missing file and a file with the wrong content
    // get different messages. Both messages name the setting and drop the underlying error.
    pem = readFileSync(path)
  } catch {
    throw new Error("ORVANE_TAVRA_OIDC_KEY_FILE can't be read")
  }
  try {
    // `createPrivateKey` accepts other kinds and sizes too: a P-256 key or a 1024-bit RSA key gets
    // past it, and `assertSigningKey` then refuses it. Both calls share one `try`, so either
    // failure gives the same message.
    const key = createPrivateKey(pem)
    assertSigningKey(key)
    return key
  } catch {
    throw new Error('ORVANE_TAVRA_OIDC_KEY_FILE must hold an RSA PKCS#8 PEM private key of at least 2048 bits')
  }
}

/**
 * Without delegation there is no back channel, so clients that need it are refused. Delegation to Mirel alone has no
 * clients file.
 */
function registryWithoutDelegation(env: Environment, switches: OpenIdSwitches): ClientRegistry {
  const registry = loadClientRegistry({ file: env.ORVANE_TAVRA_CLIENTS_FILE || null, ...switches })
  // A file with `party` alone passes. Adding the public client `page` puts an entry into
  // `clients`, and a backend puts one into `resourceServers`; either stops the start.
  if (registry.clients.size > 0 || registry.resourceServers.size > 0) {
    throw new Error('without Mirel delegation, ORVANE_TAVRA_CLIENTS_FILE may hold only oidc clients')
  }
  return registry
}
