/**
 * Every route of the vault API, and who may call it.
 *
 * Each subject of the server brings a group of them. It is served only while the server has the services named beside
 * it. When no row has the path and method of a request, people get "not found", and every other caller is refused.
 */
import { accountRoutes, devOutboxRoutes, signInConfigRoutes } from '../accounts/account-routes.ts'
import { deletionFailure, deletionRoutes } from '../accounts-site/deletion/deletion-routes.ts'
import { credentialRoutes } from '../agents/access/credentials/credential-routes.ts'
import { intentKeyFailures, intentKeyRoutes } from '../agents/access/intent-keys/intent-key-routes.ts'
import { grantRoutes } from '../agents/access/overview/grant-routes.ts'
import { passportRoutes } from '../agents/access/passports/passport-routes.ts'
import { passportFailures } from '../agents/access/passports/saving/passport-conflict.ts'
import { postureRoutes } from '../agents/access/posture/posture-routes.ts'
import { auditRoutes } from '../agents/evidence/audit/audit-routes.ts'
import { receiptFailures, receiptRoutes } from '../agents/evidence/receipts/receipt-routes.ts'
import { transparencyRoutes } from '../agents/evidence/transparency/transparency-routes.ts'
import { machineRoutes } from '../agents/machines/machine-routes.ts'
import { approvalRoutes } from '../agents/uses/approvals/approval-routes.ts'
import { limitRoutes } from '../agents/uses/caps/limit-routes.ts'
import { delegationRoutes } from '../agents/uses/delegation/delegation-routes.ts'
import { reserveRoutes } from '../agents/uses/reservation/reserve-routes.ts'
import { signedUseRoutes } from '../agents/uses/signed-uses/signed-use-routes.ts'
import { stopAllRoutes } from '../agents/uses/stop-all/stop-all-routes.ts'
import { agentUseFailures, useRoutes } from '../agents/uses/use-routes.ts'
import { accessRequestRoutes } from '../hosted-mcp/access-requests/access-request-routes.ts'
import { authorisationRoutes, hostedOAuthFailures } from '../hosted-mcp/authorisation/authorisation-routes.ts'
import { fillRoutes } from '../hosted-mcp/uses/fill-routes.ts'
import type { ApiRoute } from '../http/api-request.ts'
import { type Callers, USER_ONLY } from '../http/callers.ts'
import type { FailureRow } from '../http/failures.ts'
import { ANYBODY, findRoute, type Having, type Route, type RouteGroup, servedRoutes } from '../http/routes.ts'
import { cloudTicketRoutes } from '../relay/cloud-ticket-routes.ts'
import { siteCheckRoutes } from '../site-evidence/site-check-routes.ts'
import { tokenRoutes } from '../token-issuer/token-routes.ts'
import { recordRoutes } from '../vault/record-routes.ts'
import { sharingRoutes } from '../vault/sharing-routes.ts'
import type { Services } from './services.ts'

// biome-ignore format: a table reads by its columns
const routeGroups = [
  group([],                        signInConfigRoutes),
  group(['accounts'],              accountRoutes),
  group(['devOutbox'],             devOutboxRoutes),
  group(['accounts', 'deletion'],  deletionRoutes, [deletionFailure]),
  group(['agentCredentials'],      credentialRoutes),
  group([],                        postureRoutes),
  group([],                        passportRoutes, passportFailures),
  group([],                        receiptRoutes, receiptFailures),
  group([],                        transparencyRoutes),
  group([],                        auditRoutes),
  group([],                        approvalRoutes),
  group([],                        grantRoutes),
  group([],                        accessRequestRoutes),
  group([],                        reserveRoutes),
  group([],                        useRoutes, agentUseFailures),
  group(['agentUses'],             stopAllRoutes),
  group(['agentUses'],             delegationRoutes),
  group(['agentUses'],             signedUseRoutes),
  group([],                        limitRoutes),
  group(['intentKeys'],            intentKeyRoutes, intentKeyFailures),
  group(['machines'],              machineRoutes),
  group(['remoteMcp'],             authorisationRoutes, hostedOAuthFailures),
  group(['remoteMcp'],             fillRoutes),
  group(['cloudTickets'],          cloudTicketRoutes),
  group(['tokenIssuer'],           tokenRoutes),
  group([],                        recordRoutes),
  group([],                        siteCheckRoutes),
  group([],                        sharingRoutes),
]

export const apiRoutes: readonly ApiRoute<Services>[] = routeGroups.flatMap(({ routes }) => routes)

/** The rows of the failure table that come with the routes. */
export const routeFailures: readonly FailureRow[] = routeGroups.flatMap(({ failures }) => failures)

/** The routes that need a proof, with the kinds of caller that each of them takes. */
export const AGENT_ROUTE_MATRIX: readonly Route<never, Callers>[] = Object.freeze(
  apiRoutes.filter((row) => row.callers !== ANYBODY),
)

/**
 * Returns who may call a path: people alone, unless its row says otherwise. This also holds for routes that the server
 * doesn't serve, since their service is missing. An agent that may call such a route is told that it isn't there, and
 * not that the agent has the wrong credential.
 */
export function routePolicy(method: string | undefined, path: string): Callers {
  return findRoute(AGENT_ROUTE_MATRIX, path, method ?? '')?.callers ?? USER_ONLY
}

export function apiRoutesOf(services: Services): ApiRoute<Services>[] {
  return servedRoutes(routeGroups, services)
}

function group<Name extends keyof Services = never>(
  needs: readonly Name[],
  routes: readonly ApiRoute<Having<Services, Name>>[],
  failures: readonly FailureRow[] = [],
): RouteGroup<ApiRoute<Services>> & { failures: readonly FailureRow[] } {
  // The cast is safe: `servedRoutes` leaves these rows out while one of their services is missing.
  return { needs, routes: routes as readonly ApiRoute<Services>[], failures }
}
