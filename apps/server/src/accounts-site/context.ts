import type { IncomingMessage } from 'node:http'
import type { AccountService } from '../accounts/account-service.ts'
import type { Answer } from '../http/answers.ts'
import type { CiphertextStore } from '../store/ciphertext-store.ts'
import type { Client } from './clients/entries.ts'
import type { Orgs } from './companies/orgs.ts'
import type { Delegations } from './delegation/delegations.ts'
import type { DeletionConfig } from './deletion/assemble-deletion.ts'

/** What the accounts site is made of, built once in `authority-v1.ts`. */
export interface Site {
  accounts: AccountService
  store: CiphertextStore
  /** Where the site's own pages are served. */
  origin: string
  csrfKey: Uint8Array
  /** The applications that people can sign in to; without any, nothing is delegated. */
  clients: ReadonlyMap<string, Client>
  delegations: Delegations
  orgs: Orgs
  /** Null where deletions don't reach across applications. */
  deletion: DeletionConfig | null
}

export interface SiteRequest extends Site {
  request: IncomingMessage
  query: URLSearchParams
  /** The caller's address, by which attempts are counted. */
  address: string
}

export type SiteHandler = (site: SiteRequest) => Answer | Promise<Answer>
