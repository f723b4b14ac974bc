/**
 * Who may obtain delegation handles and tokens: applications, and the backends that speak for them.
 *
 * The list is checked in full when the server starts and never changes after that. It is made of the operator's file
 * and of the entries of Mirel, which come from settings of their own and can't be overridden.
 */
import { readFileSync } from 'node:fs'
import type { PlainObject } from '../../validate/checks.ts'
import {
  type Client,
  clientEntry,
  type IntrospectionClient,
  introspectionClientEntry,
  type OidcClient,
  objectAt,
  objectWith,
  oidcClientEntry,
  type ResourceServer,
  resourceServerEntry,
} from './entries.ts'
import { registryFault } from './registry-fault.ts'

export interface ClientRegistry {
  readonly clients: ReadonlyMap<string, Client>
  readonly resourceServers: ReadonlyMap<string, ResourceServer>
  /** Set only while the OpenID Connect provider is on. */
  readonly oidcClients?: ReadonlyMap<string, OidcClient>
  /** Set only while the OpenID Connect provider also issues tokens for resource servers. */
  readonly introspectionClients?: ReadonlyMap<string, IntrospectionClient>
}

interface RegistryOptions {
  /** The redirect URIs of Mirel's web front end. */
  mirelRedirectUris?: readonly string[]
  /** The name in the certificate of Mirel's backend. */
  mirelIdentity?: string
  /** Accepts clients of the OpenID Connect provider. */
  oidc?: boolean
  /** Accepts resource servers that ask the OpenID Connect provider about tokens. Only together with `oidc`. */
  oauthResources?: boolean
}

/** Builds the registry from the operator's file, or without a file from Mirel's entries alone. */
export function loadClientRegistry({ file, ...options }: RegistryOptions & { file: string | null }): ClientRegistry {
  if (file === null) return createClientRegistry(options)
  const root = objectWith(['clients', 'resourceServers'], 'root', readJsonFile(file))
  const clients = objectAt('clients', root.clients)
  const resourceServers = objectAt('resourceServers', root.resourceServers)
  return createClientRegistry({ ...options, clients, resourceServers })
}

export function createClientRegistry({
  mirelRedirectUris,
  mirelIdentity,
  clients: clientEntries = {},
  resourceServers: serverEntries = {},
  oidc = false,
  oauthResources = false,
}: RegistryOptions & { clients?: PlainObject; resourceServers?: PlainObject }): ClientRegistry {
  const clients = new Map<string, Client>()
  const oidcClients = new Map<string, OidcClient>()
  const introspectionClients = new Map<string, IntrospectionClient>()
  if (mirelRedirectUris) clients.set('mirel', mirelClient(mirelRedirectUris))
  for (const [id, entry] of Object.entries(clientEntries)) {
    if (clients.has(id)) throw registryFault(`${id} cannot override the built-in client`)
    const { kind } = (entry ?? {}) as PlainObject
    if (oidc && kind === 'oidc') oidcClients.set(id, oidcClientEntry(id, entry))
    else if (oidc && oauthResources && kind === 'introspection') {
      introspectionClients.set(id, introspectionClientEntry(id, entry))
    } else clients.set(id, clientEntry(id, entry))
  }

  const resourceServers = new Map<string, ResourceServer>()
  if (mirelIdentity) {
    const mirel = { identity: mirelIdentity, redeems: ['mirel'], introspects: ['mirel'] }
    resourceServers.set('mirel', resourceServerEntry('mirel', mirel, clients))
  }
  for (const [id, entry] of Object.entries(serverEntries)) {
    if (resourceServers.has(id)) throw registryFault(`${id} cannot override the built-in resource server`)
    resourceServers.set(id, resourceServerEntry(id, entry, clients))
  }
  if (clients.has('kol')) assertKolStandsAlone(resourceServers)
  const identities = new Set([...resourceServers.values()].map(({ identity }) => identity))
  if (identities.size < resourceServers.size) throw registryFault('resource server SAN identities must be unique')

  return {
    clients,
    resourceServers,
    ...(oidc && { oidcClients }),
    ...(oidc && oauthResources && { introspectionClients }),
  }
}

function mirelClient(redirectUris: readonly string[]): Client {
  return clientEntry('mirel', { kind: 'web', redirectUris, membership: 'mirel', scopes: [] })
}

/** Throws unless Kol's own backend serves Kol and nothing else, and no other backend serves Kol. */
function assertKolStandsAlone(resourceServers: ReadonlyMap<string, ResourceServer>) {
  const kol = resourceServers.get('kol')
  const hasOnlyKol = String(kol?.redeems) === 'kol' && String(kol?.introspects) === 'kol'
  const others = [...resourceServers.values()].filter((server) => server !== kol)
  if (!hasOnlyKol || others.some(({ redeems, introspects }) => [...redeems, ...introspects].includes('kol'))) {
    throw registryFault('kol needs its own resource server for only the kol client and audience')
  }
}

function readJsonFile(path: string): unknown {
  try {
    return JSON.parse(readFileSync(path, 'utf8'))
  } catch (error) {
    const reason =
      error instanceof SyntaxError ? 'invalid JSON' : ((error as NodeJS.ErrnoException).code ?? 'read failed')
    throw registryFault(`cannot read ${path}: ${reason}`)
  }
}
