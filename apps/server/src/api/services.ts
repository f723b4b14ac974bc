import type { AccountService } from '../accounts/account-service.ts'
import type { DevOutbox } from '../accounts/mail/dev-outbox.ts'
import type { AuthorityV1 } from '../accounts-site/authority-v1.ts'
import type { DeletionConfig } from '../accounts-site/deletion/assemble-deletion.ts'
import type { OidcProvider } from '../accounts-site/openid/provider.ts'
import type { CiphertextStore } from '../store/ciphertext-store.ts'
import type { SiteEvidenceService } from '../vault/site-evidence/site-evidence-service.ts'
import type { PrivacyPassIssuer } from '../vault/token-issuer/token-issuer.ts'
import type { AuthConfig } from './auth-config.ts'

/** What the routes of the vault API work with. While a service is null, its routes do not exist. */
export interface Services {
  store: CiphertextStore
  /** Null with the development token. */
  accounts: AccountService | null
  /** Null when a mail provider sends the mail. */
  devOutbox: DevOutbox | null
  /** Null where deletions don't reach across applications. */
  deletion: DeletionConfig | null
  siteEvidence: SiteEvidenceService
  /** Null while no anonymous tokens are issued. */
  tokenIssuer: PrivacyPassIssuer | null
  webOrigin: string
  allowInsecureTestKdf: boolean
}

/** Everything that the request handler works with, built once in `server.ts`. */
export interface HandlerParts {
  auth: AuthConfig
  services: Services
  /** Null where there is no accounts site. */
  accountsSite: AuthorityV1 | null
  /** Null while no other application can sign people in through OpenID Connect. */
  oidc: OidcProvider | null
  /** The owner has to approve every use by an agent. */
  strictApproval: boolean
}
