import type { IncomingMessage } from 'node:http'
import type { AuthorityV1 } from '../accounts-site/authority-v1.ts'
import type { OidcProvider } from '../accounts-site/openid/provider.ts'
import type { AuthConfig } from '../settings/auth.ts'
import type { CiphertextStore } from '../store/ciphertext-store.ts'
import type { SiteEvidenceService } from '../vault/site-evidence/site-evidence.ts'
import type { PrivacyPassIssuer } from '../vault/token-issuer/token-issuer.ts'
import type { Answer } from './answers.ts'
import type { Principal } from './callers.ts'

/** Everything that the server is made of, built once in `server.ts`. */
export interface Services {
  auth: AuthConfig
  store: CiphertextStore
  /** Null where there is no accounts site. */
  accountsSite: AuthorityV1 | null
  /** Null while nobody else signs people in with their account. */
  oidc: OidcProvider | null
  siteEvidence: SiteEvidenceService
  /** Null while no anonymous tokens are issued. */
  tokenIssuer: PrivacyPassIssuer | null
  webOrigin: string
  /** Every use by an agent asks the owner. */
  strictApproval: boolean
  allowInsecureTestKdf: boolean
}

export interface RequestContext extends Services {
  request: IncomingMessage
  query: URLSearchParams
}

export interface RouteContext extends RequestContext {
  principal: Principal
}

/** A handler gets what stands in the path in place of the names behind colons, in order. */
export type Handler<Context> = (context: Context, ...pathValues: string[]) => Answer | Promise<Answer>
