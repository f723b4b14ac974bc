/**
 * The accounts site: where people sign in to all our applications with one account.
 *
 * The site's own pages call these routes. Pages and programs of other applications can call only those under
 * `/v1/public`.
 */
import type { AccountService } from '../accounts/account-service.ts'
import type { Answer } from '../http/answers.ts'
import {
  ANYBODY,
  findRoute,
  type Having,
  pathValues,
  type Received,
  type RouteGroup,
  servedRoutes,
} from '../http/routes.ts'
import type { CiphertextStore } from '../store/ciphertext-store.ts'
import { type ClientRegistry, createClientRegistry } from './clients/client-registry.ts'
import type { Client } from './clients/entries.ts'
import { AuthorityError, answerSiteFailure } from './common/authority-error.ts'
import { readChange } from './common/same-site.ts'
import { siteSession } from './common/session-cookie.ts'
import { siteJson } from './common/site-answers.ts'
import type { SiteRequest, SiteRoute } from './common/site-request.ts'
import { ACCEPT_PATH, companyRoutes } from './companies/company-routes.ts'
import { createOrgs, type Orgs } from './companies/orgs.ts'
import { createDelegations, type Delegations } from './delegation/delegations.ts'
import { deleteExpiredDelegations } from './delegation/end-delegations.ts'
import { delegationRoutes } from './delegation/public-client-routes.ts'
import type { DeletionConfig } from './deletion/assemble-deletion.ts'
import { siteDeletionRoutes } from './deletion/site-deletion-routes.ts'
import { enrolmentRoutes } from './site/enrolment.ts'
import { siteSessionRoutes } from './site/site-sessions.ts'

/** What the operator sets. */
export interface AccountsSiteSettings {
  /** Where the site's own pages are served. */
  origin: string
  /** The HMAC key of the CSRF tokens: at least 32 bytes. */
  csrfKey: Uint8Array
}

interface AuthorityOptions extends AccountsSiteSettings {
  accounts: AccountService
  store: CiphertextStore
  /** The applications that people can sign in to. Without any application, the routes for them don't exist. */
  registry?: ClientRegistry
  deletion?: DeletionConfig | null
}

/** What the site's routes work with. While a service is null, its routes don't exist. */
interface SiteServices {
  store: CiphertextStore
  clients: ReadonlyMap<string, Client>
  orgs: Orgs
  delegations: Delegations | null
  deletion: DeletionConfig | null
}

type SiteCall = SiteRequest & SiteServices

// biome-ignore format: a table reads by its columns
const routeGroups = [
  group([],               siteSessionRoutes),
  group([],               enrolmentRoutes),
  group(['delegations'],  delegationRoutes),
  group(['deletion'],     siteDeletionRoutes),
  group([],               companyRoutes),
]

export const siteRoutes: readonly SiteRoute<SiteServices>[] = routeGroups.flatMap(({ routes }) => routes)

/** These paths exist only on the back channel. Here they answer 404, even to a caller who isn't signed in. */
const BACK_CHANNEL_PATHS = ['/v1/token', '/v1/introspect', '/v1/revoke']

export type AuthorityV1 = ReturnType<typeof createAuthorityV1>

export function createAuthorityV1({
  accounts,
  store,
  origin,
  csrfKey,
  registry = createClientRegistry({}),
  deletion = null,
}: AuthorityOptions) {
  if (!origin || csrfKey.length < 32) {
    throw new Error('authority v1 needs accounts, store, origin and a 32-byte csrfKey')
  }
  const { clients } = registry
  const delegations = clients.size > 0 ? createDelegations({ accounts, store, clients, issuer: origin }) : null
  const services: SiteServices = { store, clients, orgs: createOrgs(accounts), delegations, deletion }
  const routes = servedRoutes(routeGroups, services)
  accounts.registerHourlySweep((now) => deleteExpiredDelegations(accounts.db, now))

  async function answer(path: string, received: Received): Promise<Answer> {
    const site: SiteCall = { accounts, origin, csrfKey, ...services, ...received }
    return answerRoute(site, routes, path).catch(answerSiteFailure)
  }

  return { origin, answer }
}

/** A caller who isn't signed in gets a 401 and doesn't learn which changes and which company routes exist. */
async function answerRoute(site: SiteCall, routes: readonly SiteRoute<SiteServices>[], path: string): Promise<Answer> {
  const { method = '' } = site.request
  const found = findRoute(routes, path, method)
  if (found?.callers === ANYBODY) return found.handle(site, ...pathValues(found, path))

  const mayBeChange = method === 'POST' && !BACK_CHANNEL_PATHS.includes(path)
  if (!mayBeChange && !findRoute(companyRoutes, path)) throw new AuthorityError('not_found')
  const session = siteSession(site)
  if (path === ACCEPT_PATH && method !== 'POST') {
    return siteJson(405, { version: 1, error: 'method_not_allowed' }, { allow: 'POST' })
  }
  const signedIn = method === 'GET' ? { session, body: {} } : await readChange(site)
  if (!found) throw new AuthorityError('not_found')
  return found.handle({ ...site, ...signedIn }, ...pathValues(found, path))
}

function group<Name extends keyof SiteServices = never>(
  needs: readonly Name[],
  routes: readonly SiteRoute<Having<SiteServices, Name>>[],
): RouteGroup<SiteRoute<SiteServices>> {
  // The cast is safe: a row is served only while the services that it needs are there.
  return { needs, routes: routes as readonly SiteRoute<SiteServices>[] }
}
