/** What people do with their companies on the accounts site. */
import type { Answer } from '../../http/answers.ts'
import { siteJson } from '../answers.ts'
import type { SiteRequest } from '../context.ts'
import { AuthorityError } from '../errors.ts'
import { readChange, type SiteChange } from '../same-site.ts'
import { siteSession } from '../session-cookie.ts'

/**
 * Put together in `answerCompanies` from the site request, the session with the body, and that
 * session's account id, so each operation can destructure just what it needs.
 */
interface CompanyRequest extends SiteRequest, SiteChange {
  /** The account that asks. */
  account: string
}

/** Gets what stands in the path in place of each "*", in order. */
type Operation = (asked: CompanyRequest, ...ids: string[]) => object | Promise<object>

/**
 * Must stand above the table, which reads it while the module loads; `route`, `invite` and
 * `accept` can stand below because function declarations are hoisted.
 */
const ACCEPT_PATH = '/v1/org-invites/accept'

// biome-ignore format: a table reads by its columns
export const companyRoutes = [
  route('GET',    '/v1/orgs',              ({ orgs, account }) => ({ orgs: orgs.list(account) })),
  route('POST',   '/v1/orgs',              ({ orgs, account, body }) => orgs.create(account, body.name), 201),
  route('GET',    '/v1/orgs/*',            ({ orgs, account }, org) => orgs.detail(org, account)),
  route('PATCH',  '/v1/orgs/*',            ({ orgs, account, body }, org) => orgs.rename(org, account, body.name)),
  route('DELETE', '/v1/orgs/*',            ({ orgs, account }, org) => orgs.delete(org, account)),
  route('POST',   '/v1/orgs/*/invites',    invite),
  route('DELETE', '/v1/orgs/*/invites/*',  ({ orgs, account }, org, id) => orgs.cancelInvite(org, account, id)),
  route('PATCH',  '/v1/orgs/*/members/*',  ({ orgs, account, body }, org, id) => orgs.change(org, account, id, body.role)),
  route('DELETE', '/v1/orgs/*/members/*',  ({ orgs, account }, org, id) => orgs.remove(org, account, id)),
  route('POST',   ACCEPT_PATH,             accept),
]

/**
 * Ignores the method, so a known path with an unsupported method still counts and gets its refusal
 * from `answerCompanies`.
 */
export function isCompanyPath(path: string): boolean {
  return companyRoutes.some((known) => known.path.test(path))
}

/** Whoever isn't signed in learns nothing, not even which methods there are. */
export async function answerCompanies(site: SiteRequest, path: string): Promise<Answer> {
  const { method } = site.request
  const session = siteSession(site)
  // Only this path names the allowed method. A PUT to `/v1/orgs` gets as far as the lookup below
  // and ends as `not_found`.
  if (path === ACCEPT_PATH && method !== 'POST') {
    return siteJson(405, { version: 1, error: 'method_not_allowed' }, { allow: 'POST' })
  }
  // A GET works with an empty body. Any other method passes through `readChange` first, even when
  // no route turns out to match.
  const change = method === 'GET' ? { session, body: {} } : await readChange(site)

  const found = companyRoutes.find((known) => known.method === method && known.path.test(path))
  if (!found) throw new AuthorityError('not_found')
  // The first element is the whole match and is dropped. `/v1/orgs/o1/members/m2` leaves `['o1',
  // 'm2']`, exactly as written in the path.
  const [, ...ids] = found.path.exec(path)!
  const result = await found.operation({ ...site, ...change, account: change.session.accountId }, ...ids)
  return siteJson(found.status, { version: 1, ...result })
}

function route(method: string, path: string, operation: Operation, status = 200) {
  return { method, path: new RegExp(`^${path.replaceAll('*', '([^/]+)')}$`), operation, status }
}

function invite({ orgs, account, body, origin }: CompanyRequest, org: string) {
  return orgs.invite(org, account, body.email, body.role, origin)
}

/**
 * The email comes from the session, not from the body, so callers can't name an address other than
 * their own account's.
 */
function accept({ orgs, accounts, account, session, body, address }: CompanyRequest) {
  const { email } = accounts.describeSession(session)
  return orgs.accept({ account, email, token: body.token, ip: address })
}
