import type { AccountService } from '../accounts/account-service.ts'
import type { DevOutbox } from '../accounts/mail/dev-outbox.ts'
import type { AuthorityV1 } from '../accounts-site/authority-v1.ts'
import type { DeletionConfig } from '../accounts-site/deletion/assemble-deletion.ts'
import type { OidcProvider } from '../accounts-site/openid/provider.ts'
import type { CiphertextStore } from '../store/ciphertext-store.ts'
import type { SiteEvidenceService } from '../vault/site-evidence/site-evidence-service.ts'
import type { PrivacyPassIssuer } from '../vault/token-issuer/token-issuer.ts'
import type { AuthConfig } from './auth-config.ts'

/** What the rows of the vault API work with. One that is null has no rows. */
export interface Services {
  store: CiphertextStore
  /** Null with the development token. */
  accounts: AccountService | null
  /** Null where mail is sent. */
  devOutbox: DevOutbox | null
  /** Null where deletions don't reach across applications. */
  deletion: DeletionConfig | null
  siteEvidence: SiteEvidenceService
  /** Null while no anonymous tokens are issued. */
  tokenIssuer: PrivacyPassIssuer | null
  webOrigin: string
  allowInsecureTestKdf: boolean
}

/** What answers requests, built once in `server.ts`. */
export interface Answering {
  auth: AuthConfig
  services: Services
  /** Null where there is no accounts site. */
  accountsSite: AuthorityV1 | null
  /** Null while nobody else signs people in with their account. */
  oidc: OidcProvider | null
  /** Every use by an agent asks the owner. */
  strictApproval: boolean
}
