/**
 * The route by which a browser of the owner fetches what it has to fill in for an agent behind the hosted endpoint. The
 * browser reports where agents do: see agents/uses/use-routes.ts.
 */
import { json } from '../../http/answers.ts'
import type { ApiRoute, CallerRequest } from '../../http/api-request.ts'
import { USER_ONLY } from '../../http/callers.ts'
import { route } from '../../http/routes.ts'
import type { BrowserFills } from './browser-fills.ts'

interface FillServices {
  remoteMcp: { assertPendingRate: (accountId: string) => void; fills: BrowserFills }
}

export const fillRoutes: readonly ApiRoute<FillServices>[] = [
  route('GET', '/api/agent/v1/pending', USER_ONLY, takePendingFills),
]

function takePendingFills({ principal, remoteMcp }: CallerRequest & FillServices) {
  remoteMcp.assertPendingRate(principal.userId)
  return json(200, { version: 1, records: remoteMcp.fills.take(principal.userId) })
}
