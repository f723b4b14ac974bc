/**
 * Asking people before a client gets a token.
 *
 * Anybody can register a client, so it is never enough that the person is signed in: each time, they see who asks for
 * what and where the answer goes. The form carries the request itself, so the server keeps nothing between question and
 * answer. It also carries a token that only pages of this site know, so no other page can answer in a person's place.
 */

import type { IncomingMessage } from 'node:http'
import type { Answer } from '../../../http/answers.ts'
import type { AccountSession } from '../../../http/callers.ts'
import { sameText } from '../../../lib/tokens.ts'
import { invalidRequest } from '../../../oauth/oauth-error.ts'
import { csrfTokenOf } from '../../common/same-site.ts'
import { findSiteSession } from '../../common/session-cookie.ts'
import type { OAuthRequest } from '../../openid-and-resources/oauth-context.ts'
import { backToClient, toSignIn } from '../../openid-and-resources/redirect-answers.ts'
import type { DynamicClient } from '../dynamic-clients.ts'
import { readLimitedForm } from '../limited-bodies.ts'
import type { ResourceContext } from '../resource-context.ts'
import { type ResourceRequest, readResourceRequest } from '../resource-request.ts'
import { consentPage } from './consent-page.ts'

export const CONSENT_PATH = '/oidc/consent'

export function createConsent({ accounts, accountUsable, clients, codes, csrfKey, resources }: ResourceContext) {
  const tokenOf = ({ tokenHash }: AccountSession) => csrfTokenOf(csrfKey, tokenHash)

  function ask(asked: OAuthRequest, client: DynamicClient): Answer {
    return forPerson(asked, client, (wanted, session) => question(asked, client, wanted, session))
  }

  async function decide(asked: OAuthRequest): Promise<Answer> {
    const form = await readLimitedForm(asked.request, 4096)
    const client = clients.find(asked.query.get('client_id') ?? '')
    if (!client) throw invalidRequest('unknown client_id')

    return forPerson(asked, client, (wanted, session) => {
      // Another page made this form, or the person has signed in again since they were asked.
      if (!sameText(form.get('csrf') ?? '', tokenOf(session))) return question(asked, client, wanted, session)
      const { redirectUri, state, challenge, resource, scopes } = wanted
      if (form.get('answer') !== 'allow') return backToClient(redirectUri, { error: 'access_denied' }, state)
      const code = codes.issue({
        client_id: client.id,
        redirect_uri: redirectUri,
        challenge,
        resource,
        scope: scopes.join(' '),
        account_id: session.accountId,
        parent_token_hash: session.tokenHash,
      })
      clients.markUsed(client.id)
      return backToClient(redirectUri, { code }, state)
    })
  }

  /** Calls `goOn` for a person who may decide. Otherwise sends the browser to the sign-in page or to the client. */
  function forPerson(
    { request, query }: OAuthRequest,
    client: DynamicClient,
    goOn: (wanted: ResourceRequest, session: AccountSession) => Answer,
  ): Answer {
    const wanted = readResourceRequest(query, client, resources)
    const { redirectUri, state, silent } = wanted
    if (silent) return backToClient(redirectUri, { error: 'login_required' }, state)
    const session = findSiteSession({ accounts, request })
    if (!session) return toSignIn(`/oidc/authorize${queryOf(request)}`)
    if (!accountUsable(session.accountId)) return backToClient(redirectUri, { error: 'access_denied' }, state)
    return goOn(wanted, session)
  }

  function question(
    { request }: OAuthRequest,
    { name }: DynamicClient,
    { redirectUri, resource, scopes }: ResourceRequest,
    session: AccountSession,
  ): Answer {
    const action = CONSENT_PATH + queryOf(request)
    return consentPage({ name, redirectUri, resource, scopes, action, csrfToken: tokenOf(session) })
  }

  return { ask, decide }
}

/** Returns the query as it was received, from the "?" on. */
function queryOf({ url = '' }: IncomingMessage): string {
  return url.slice(url.indexOf('?'))
}
