import type { AccountService } from '../../accounts/account-service.ts'
import type { AccountSession } from '../../http/callers.ts'
import type { ANYBODY, Received, Route } from '../../http/routes.ts'
import type { PlainObject } from '../../validate/checks.ts'

/** A request to the accounts site, with what all of its routes need. */
export interface SiteRequest extends Received {
  accounts: AccountService
  /** Where the site's own pages are served. */
  origin: string
  /** The HMAC key of the CSRF tokens. */
  csrfKey: Uint8Array
}

/** The callers of a row for people who are signed in. Changes are accepted only from the site's own pages. */
export const SIGNED_IN = 'signed-in'

/** What the handler of a `SIGNED_IN` row gets beside the request. */
export interface SignedIn {
  session: AccountSession
  /** Empty for a GET request. */
  body: PlainObject
}

/** A row of the accounts site. `Services` are what its handler works with. */
export type SiteRoute<Services = unknown> =
  Route<SiteRequest & Services, typeof ANYBODY> | Route<SiteRequest & SignedIn & Services, typeof SIGNED_IN>
