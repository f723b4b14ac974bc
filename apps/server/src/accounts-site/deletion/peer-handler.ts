/**
 * Requests of other servers about deletions, over mutual TLS. The answer to a failure holds its code and nothing else.
 *
 * The host brings the TLS listener, which has to ask for client certificates and verify them.
 */
import type { IncomingMessage, RequestListener } from 'node:http'
import { createListener } from '../../http/listener.ts'
import type { PEER } from '../../http/peer-identity.ts'
import { pathValues, type Route } from '../../http/routes.ts'
import { AuthorityError, answerPeerFailure } from '../common/authority-error.ts'

/** Returns a handler that serves this row and nothing else. */
export function peerHandler(row: Route<IncomingMessage, typeof PEER>): RequestListener {
  return createListener(async (request) => {
    const [path = ''] = (request.url ?? '').split('?', 1)
    if (!row.path.test(path)) throw new AuthorityError('not_found')
    if (request.method !== row.method) throw new AuthorityError('method_not_allowed')
    return row.handle(request, ...pathValues(row, path))
  }, answerPeerFailure)
}
