/**
 * What other servers ask over mutual TLS about deletions. A failure answers its code and nothing else.
 *
 * The listener is the host's: it has to ask for client certificates and to verify them.
 */
import type { IncomingMessage, RequestListener } from 'node:http'
import { sendAnswer } from '../../http/answers.ts'
import { siteJson } from '../answers.ts'
import { AuthorityError, authorityErrorAnswer } from '../errors.ts'

export function peerHandler(answer: (request: IncomingMessage) => Promise<object>): RequestListener {
  return (request, response) => {
    answer(request)
      .then((result) => siteJson(200, result))
      .catch((error) => authorityErrorAnswer(error, {}))
      .then((answered) => sendAnswer(request, response, answered, {}))
      .catch(() => response.destroy())
  }
}

/** Lets in only what is posted to a path like this, and answers what the path names. */
export function assertPosted({ method, url = '' }: IncomingMessage, path: RegExp): string[] {
  const found = path.exec(url.split('?', 1)[0]!)
  if (!found) throw new AuthorityError('not_found')
  if (method !== 'POST') throw new AuthorityError('method_not_allowed')
  return found.slice(1)
}
