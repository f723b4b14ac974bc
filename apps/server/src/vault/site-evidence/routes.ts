import { json } from '../../http/answers.ts'
import { exactObject } from '../../http/bodies.ts'
import { readCallerJson } from '../../http/caller-body.ts'
import type { RouteContext } from '../../http/context.ts'
import { ValidationError } from '../../validate/checks.ts'

const WRONG_REQUEST = 'invalid site continuity request'

/** The body names a domain and nothing else: no vault, no login. */
export async function checkSite(context: RouteContext) {
  const { domain } = exactObject(await readCallerJson(context), ['domain'], WRONG_REQUEST)
  if (typeof domain !== 'string') throw new ValidationError(WRONG_REQUEST)
  try {
    const evidence = await context.siteEvidence.check({ accountId: context.principal.userId, domain })
    return json(200, { version: 1, evidence })
  } catch (error) {
    if (error instanceof ValidationError) throw new ValidationError('invalid site continuity domain')
    // No page learns which registry was asked, nor what it said.
    return json(503, { error: 'site_evidence_unavailable' })
  }
}
