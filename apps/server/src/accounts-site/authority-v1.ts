/**
 * The accounts site: where people sign in to all applications of ours with one account.
 *
 * Its own pages call these routes, and its own pages only: apart from the two public ones, no other origin takes part.
 */
import type { AccountService } from '../accounts/account-service.ts'
import type { Answer } from '../http/answers.ts'
import type { CiphertextStore } from '../store/ciphertext-store.ts'
import { type ClientRegistry, createClientRegistry } from './clients/client-registry.ts'
import { createOrgs } from './companies/orgs.ts'
import { answerCompanies, isCompanyPath } from './companies/routes.ts'
import type { Site, SiteHandler, SiteRequest } from './context.ts'
import { deleteExpiredDelegations } from './delegation/account-steps.ts'
import { createDelegations } from './delegation/delegations.ts'
import type { DeletionConfig } from './deletion/assemble-deletion.ts'
import { findDeletionRoute, finishSiteDeletionProof, startSiteDeletionProof } from './deletion/site-routes.ts'
import { AuthorityError, authorityErrorAnswer } from './errors.ts'
import { readChange, type SiteChange } from './same-site.ts'
import { authorise } from './site/authorise.ts'
import { enrolInKol, enrolInMirel } from './site/enrolment.ts'
import { answerPreflight, exchangePublicCode, revokePublicHandle } from './site/public-clients.ts'
import { establishSession, readSession, signOut } from './site/sessions.ts'

interface AuthorityOptions {
  accounts: AccountService
  store: CiphertextStore
  /** Where the site's own pages are served. */
  origin: string
  /** At least 32 bytes. */
  csrfKey: Uint8Array
  /** The applications that people can sign in to. Without any, the routes that concern them are not there. */
  registry?: ClientRegistry
  deletion?: DeletionConfig | null
}

// biome-ignore format: a table reads by its columns
const ROUTES: Record<string, SiteHandler> = {
  'POST /v1/session/establish': establishSession,
  'GET /v1/session':            readSession,
}

/** There as long as any application signs people in. */
// biome-ignore format: a table reads by its columns
const DELEGATION_ROUTES: Record<string, SiteHandler> = {
  'GET /v1/authorise':         authorise,
  'OPTIONS /v1/public/token':  answerPreflight,
  'POST /v1/public/token':     exchangePublicCode,
  'OPTIONS /v1/public/revoke': answerPreflight,
  'POST /v1/public/revoke':    revokePublicHandle,
}

/** What somebody who is signed in may change. Whoever isn't doesn't learn which of these paths exist. */
// biome-ignore format: a table reads by its columns
export const siteChanges: Record<string, (site: SiteRequest, change: SiteChange) => Answer> = {
  '/v1/apps/mirel/enrol':        enrolInMirel,
  '/v1/apps/kol/enrol':          enrolInKol,
  '/v1/logout':                  signOut,
  '/v1/deletion-intents/start':  startSiteDeletionProof,
  '/v1/deletion-intents/finish': finishSiteDeletionProof,
}

/** They exist on the back channel alone. */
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
  const delegations = createDelegations({ accounts, store, clients, issuer: origin })
  const site: Site = { accounts, store, origin, csrfKey, clients, delegations, orgs: createOrgs(accounts), deletion }
  accounts.registerHourlySweep((now) => deleteExpiredDelegations(accounts.db, now))

  async function answer(path: string, asked: Pick<SiteRequest, 'request' | 'query' | 'address'>): Promise<Answer> {
    try {
      return await answerRoute({ ...site, ...asked }, path)
    } catch (error) {
      return authorityErrorAnswer(error)
    }
  }

  return { origin, answer }
}

async function answerRoute(site: SiteRequest, path: string): Promise<Answer> {
  const { method } = site.request
  const routes = site.clients.size > 0 ? { ...ROUTES, ...DELEGATION_ROUTES } : ROUTES
  const asked = `${method} ${path}`
  const handle = routes[asked] ?? findDeletionRoute(site, asked)
  if (handle) return handle(site)
  if (isCompanyPath(path)) return answerCompanies(site, path)
  if (BACK_CHANNEL_PATHS.includes(path) || method !== 'POST') throw new AuthorityError('not_found')

  const change = await readChange(site)
  const make = siteChanges[path]
  if (!make) throw new AuthorityError('not_found')
  return make(site, change)
}
