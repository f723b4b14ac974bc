/*
 * Serves the one route through which a signed-in user asks for a domain's evidence. The handler
 * checks the body's shape, lets the evidence service do the rest, and turns its failures into two
 * plain answers: 400 for a wrong domain, 503 for anything else.
 */
import { json } from '../http/answers.ts'
import { type ApiRoute, type CallerRequest, readCallerJson } from '../http/api-request.ts'
import { exactObject } from '../http/bodies.ts'
import { USER_ONLY } from '../http/callers.ts'
import { route } from '../http/routes.ts'
import { ValidationError } from '../validate/checks.ts'
import type { SiteEvidenceService } from './site-evidence-service.ts'

const WRONG_REQUEST = 'invalid site continuity request'

interface SiteCheckServices {
  siteEvidence: SiteEvidenceService
}

export const siteCheckRoutes: readonly ApiRoute<SiteCheckServices>[] = [
  route('POST', '/api/site-continuity/check', USER_ONLY, checkSite),
]

/** The body names a domain and nothing else: no vault, no login. */
async function checkSite(asked: CallerRequest & SiteCheckServices) {
  const { domain } = exactObject(await readCallerJson(asked), ['domain'], WRONG_REQUEST)
  // The service calls string methods on the domain at once, so another type has to stop here.
  if (typeof domain !== 'string') throw new ValidationError(WRONG_REQUEST)
  try {
    // The account comes from the session and not from the body, so nobody can use up another
    // account's hourly checks.
    const evidence = await asked.siteEvidence.check({ accountId: asked.principal.userId, domain })
    return json(200, { version: 1, evidence })
  } catch (error) {
    if (error instanceof ValidationError) throw new ValidationError('invalid site continuity domain')
    // The client learns neither which registry was asked nor what the registry answered.
    return json(503, { error: 'site_evidence_unavailable' })
  }
}
