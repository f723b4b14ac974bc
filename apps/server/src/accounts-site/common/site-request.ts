import type { AccountService } from '../../accounts/account-service.ts'
import type { AccountSession } from '../../http/callers.ts'
import type { ANYBODY, Received, Route } from '../../http/routes.ts'
import type { PlainObject } from '../../validate/checks.ts'

/** A request to the accounts site, with what every one of its routes works with. */
export interface SiteRequest extends Received {
  accounts: AccountService
  /** Where the site's own pages are served. */
  origin: string
  /** Keys the tokens that changes by these pages carry. */
  csrfKey: Uint8Array
}

/** Callers of a row for somebody who is signed in. A row that changes something also needs the site's own page to ask. */
export const SIGNED_IN = 'signed-in'

/** What such a row gets beside the request. */
export interface SignedIn {
  session: AccountSession
  /** Empty where nothing is sent. */
  body: PlainObject
}

/** A row of the accounts site. `Services` are what its handler works with. */
export type SiteRoute<Services = unknown> =
  Route<SiteRequest & Services, typeof ANYBODY> | Route<SiteRequest & SignedIn & Services, typeof SIGNED_IN>
