/**
 * Every route, and who may call it.
 *
 * A path that doesn't stand here, or only under another method, is for people only and ends as not found.
 */
import {
  confirmTwoStep,
  disableTwoStep,
  finishAccountDeletion,
  finishCredentials,
  finishLogin,
  finishSignup,
  finishTwoStep,
  hasAccounts,
  hasDevOutbox,
  listSessions,
  logout,
  logoutOthers,
  readConfig,
  readOutbox,
  readSession,
  readTwoStep,
  registerSignup,
  revokeSession,
  setUpTwoStep,
  startAccountDeletion,
  startCredentials,
  startLogin,
  startSignup,
} from '../accounts/routes.ts'
import {
  commitDeletion,
  finishDeletionProof,
  hasDeletion,
  readDeletion,
  startDeletionProof,
} from '../accounts-site/deletion/routes.ts'
import type { AuthConfig } from '../settings/auth.ts'
import { UUID } from '../validate/checks.ts'
import { putItem, putKeyBundle, putVault, readKeyBundle } from '../vault/records.ts'
import {
  listIncomingItems,
  listIncomingVaults,
  listItemShares,
  listVaultMembers,
  putItemShare,
  putSharingIdentity,
  readSharedItem,
  readSharedVault,
  readSharingIdentity,
  rotateItem,
  rotateVault,
  shareVault,
} from '../vault/sharing.ts'
import { checkSite } from '../vault/site-evidence/routes.ts'
import { readChanges } from '../vault/sync.ts'
import { issueToken, readIssuerDirectory } from '../vault/token-issuer/routes.ts'
import { DIRECTORY_PATH, REQUEST_PATH } from '../vault/token-issuer/token-issuer.ts'
import { type Callers, USER_ONLY } from './callers.ts'
import type { Handler, RequestContext, RouteContext } from './context.ts'

export type Route = { method: string; path: RegExp; callers: Callers } & (
  | { open: false; handle: Handler<RouteContext> }
  /** Answers before anybody is authenticated. Where it isn't served, its path is like any unknown one. */
  | { open: true; isServed: (auth: AuthConfig) => boolean; handle: Handler<RequestContext> }
)

/** What may stand in a path in place of a name behind a colon. */
const PATH_VALUES: Record<string, string> = {
  id: '[A-Za-z0-9._:-]{1,128}',
  uuid: UUID,
}

// biome-ignore format: a table reads by its columns
export const routes: readonly Route[] = [
  open('GET',  '/api/auth/config',           readConfig),
  open('POST', '/api/auth/signup/start',     startSignup,     hasAccounts),
  open('POST', '/api/auth/signup/register',  registerSignup,  hasAccounts),
  open('POST', '/api/auth/signup/finish',    finishSignup,    hasAccounts),
  open('POST', '/api/auth/login/start',      startLogin,      hasAccounts),
  open('POST', '/api/auth/login/finish',     finishLogin,     hasAccounts),
  open('POST', '/api/auth/login/two-step',   finishTwoStep,   hasAccounts),
  open('GET',  '/api/dev/outbox',            readOutbox,      hasDevOutbox),

  open('POST', '/api/auth/deletion-intents/start',   startDeletionProof,   hasDeletion),
  open('POST', '/api/auth/deletion-intents/finish',  finishDeletionProof,  hasDeletion),
  open('POST', '/api/auth/deletions',                commitDeletion,       hasDeletion),
  open('GET',  '/api/auth/deletions/:uuid',          readDeletion,         hasDeletion),

  open('GET',  DIRECTORY_PATH,               readIssuerDirectory),
  open('POST', REQUEST_PATH,                 issueToken),

  route('GET',  '/api/auth/session',                USER_ONLY, readSession),
  route('GET',  '/api/auth/sessions',               USER_ONLY, listSessions),
  route('POST', '/api/auth/sessions/revoke',        USER_ONLY, revokeSession),
  route('POST', '/api/auth/logout',                 USER_ONLY, logout),
  route('POST', '/api/auth/logout-others',          USER_ONLY, logoutOthers),
  route('POST', '/api/auth/credentials/start',      USER_ONLY, startCredentials),
  route('POST', '/api/auth/credentials/finish',     USER_ONLY, finishCredentials),
  route('GET',  '/api/auth/two-step/status',        USER_ONLY, readTwoStep),
  route('POST', '/api/auth/two-step/setup',         USER_ONLY, setUpTwoStep),
  route('POST', '/api/auth/two-step/confirm',       USER_ONLY, confirmTwoStep),
  route('POST', '/api/auth/two-step/disable',       USER_ONLY, disableTwoStep),
  route('POST', '/api/auth/account/delete/start',   USER_ONLY, startAccountDeletion),
  route('POST', '/api/auth/account/delete/finish',  USER_ONLY, finishAccountDeletion),

  route('GET', '/api/key-bundle',  USER_ONLY,  readKeyBundle),
  route('PUT', '/api/key-bundle',  USER_ONLY,  putKeyBundle),
  route('GET', '/api/sync',        USER_ONLY,  readChanges),
  route('PUT', '/api/vaults/:id',  USER_ONLY,  putVault),
  route('PUT', '/api/items/:id',   USER_ONLY,  putItem),

  route('POST', '/api/site-continuity/check', USER_ONLY, checkSite),

  route('GET', '/api/sharing/identity',                  USER_ONLY, readSharingIdentity),
  route('PUT', '/api/sharing/identity',                  USER_ONLY, putSharingIdentity),
  route('GET', '/api/sharing/identity/:id',              USER_ONLY, readSharingIdentity),
  route('PUT', '/api/sharing/vaults/:id/shares',         USER_ONLY, shareVault),
  route('GET', '/api/sharing/vaults/:id/members',        USER_ONLY, listVaultMembers),
  route('PUT', '/api/sharing/vaults/:id/rotate',         USER_ONLY, rotateVault),
  route('GET', '/api/sharing/vaults/:id/snapshot',       USER_ONLY, readSharedVault),
  route('GET', '/api/sharing/incoming/vaults',           USER_ONLY, listIncomingVaults),
  route('GET', '/api/sharing/incoming/items',            USER_ONLY, listIncomingItems),
  route('PUT', '/api/sharing/items/:id/recipients/:id',  USER_ONLY, putItemShare),
  route('GET', '/api/sharing/items/:id/recipients',      USER_ONLY, listItemShares),
  route('PUT', '/api/sharing/items/:id/rotate',          USER_ONLY, rotateItem),
  route('GET', '/api/sharing/items/:id',                 USER_ONLY, readSharedItem),
]

/** The routes that say more about their callers than that they are people. */
export const AGENT_ROUTE_MATRIX: readonly Route[] = Object.freeze(routes.filter(({ callers }) => callers !== USER_ONLY))

export function findRoute(method: string | undefined, path: string, among = routes): Route | undefined {
  return among.find((route) => route.method === method && route.path.test(path))
}

export function routePolicy(method: string | undefined, path: string): Callers {
  return findRoute(method, path, AGENT_ROUTE_MATRIX)?.callers ?? USER_ONLY
}

function route(method: string, path: string, callers: Callers, handle: Handler<RouteContext>): Route {
  return { method, path: pathPattern(path), callers, open: false, handle }
}

function open(
  method: string,
  path: string,
  handle: Handler<RequestContext>,
  isServed: (auth: AuthConfig) => boolean = () => true,
): Route {
  return { method, path: pathPattern(path), callers: USER_ONLY, open: true, isServed, handle }
}

function pathPattern(path: string): RegExp {
  const pattern = path.replaceAll('.', '\\.').replaceAll(/:(\w+)/g, (_, name) => `(${PATH_VALUES[name]})`)
  return new RegExp(`^${pattern}$`)
}
