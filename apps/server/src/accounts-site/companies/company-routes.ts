/** What people do with their companies on the accounts site. */
import { type Handler, route } from '../../http/routes.ts'
import { siteJson } from '../common/site-answers.ts'
import { SIGNED_IN, type SignedIn, type SiteRequest, type SiteRoute } from '../common/site-request.ts'
import type { Orgs } from './orgs.ts'

interface CompanyServices {
  orgs: Orgs
}

/**
 * What an operation gets: the request with its session, the services, and the account that
 * `answering` adds.
 */
interface CompanyRequest extends SiteRequest, SignedIn, CompanyServices {
  /** The account that asks. */
  account: string
}

/** Gets the ids in the path, in order. */
type Operation = (asked: CompanyRequest, ...ids: string[]) => object | Promise<object>

/**
 * The path holds no company id, because whoever accepts sends only a token and the company is read
 * from the invitation's row.
 */
export const ACCEPT_PATH = '/v1/org-invites/accept'

// biome-ignore format: a table reads by its columns
export const companyRoutes: readonly SiteRoute<CompanyServices>[] = [
  route('GET',    '/v1/orgs',                    SIGNED_IN, answering(({ orgs, account }) => ({ orgs: orgs.list(account) }))),
  route('POST',   '/v1/orgs',                    SIGNED_IN, answering(({ orgs, account, body }) => orgs.create(account, body.name), 201)),
  route('GET',    '/v1/orgs/:any',               SIGNED_IN, answering(({ orgs, account }, org) => orgs.detail(org, account))),
  route('PATCH',  '/v1/orgs/:any',               SIGNED_IN, answering(({ orgs, account, body }, org) => orgs.rename(org, account, body.name))),
  route('DELETE', '/v1/orgs/:any',               SIGNED_IN, answering(({ orgs, account }, org) => orgs.delete(org, account))),
  route('POST',   '/v1/orgs/:any/invites',       SIGNED_IN, answering(invite)),
  route('DELETE', '/v1/orgs/:any/invites/:any',  SIGNED_IN, answering(({ orgs, account }, org, id) => orgs.cancelInvite(org, account, id))),
  route('PATCH',  '/v1/orgs/:any/members/:any',  SIGNED_IN, answering(({ orgs, account, body }, org, id) => orgs.change(org, account, id, body.role))),
  route('DELETE', '/v1/orgs/:any/members/:any',  SIGNED_IN, answering(({ orgs, account }, org, id) => orgs.remove(org, account, id))),
  route('POST',   ACCEPT_PATH,                   SIGNED_IN, answering(accept)),
]

/**
 * Turns an operation into a handler. Awaiting the result lets plain and asynchronous operations
 * share the table, and whatever they throw rejects the handler's promise.
 */
function answering(operation: Operation, status = 200): Handler<SiteRequest & SignedIn & CompanyServices> {
  return async (asked, ...ids) => {
    // `account` comes after the spread, so the session's account wins over a property of that name
    // in the request.
    const result = await operation({ ...asked, account: asked.session.accountId }, ...ids)
    // The list of companies becomes `{ version: 1, orgs: [...] }`. The result is spread last, so
    // an operation that returned its own `version` would replace this one.
    return siteJson(status, { version: 1, ...result })
  }
}

/**
 * The answer waits for the mail to be handed over. `origin` becomes the start of the link in it.
 */
function invite({ orgs, account, body, origin }: CompanyRequest, org = '') {
  return orgs.invite(org, account, body.email, body.role, origin)
}

/**
 * The email address comes from the session's account and not from the body, since it decides
 * whether the invitation was meant for this person.
 */
function accept({ orgs, accounts, account, session, body, address }: CompanyRequest) {
  const { email } = accounts.describeSession(session)
  return orgs.accept({ account, email, token: body.token, ip: address })
}
