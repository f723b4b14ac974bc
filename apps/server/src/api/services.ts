import type { AccountService } from '../accounts/account-service.ts'
import type { DevOutbox } from '../accounts/mail/dev-outbox.ts'
import type { AuthorityV1 } from '../accounts-site/authority-v1.ts'
import type { DeletionConfig } from '../accounts-site/deletion/assemble-deletion.ts'
import type { OidcProvider } from '../accounts-site/openid/provider.ts'
import type { AgentCredentials } from '../agents/access/credentials/agent-credentials.ts'
import type { AgentIntentKeys } from '../agents/access/intent-keys/agent-intent-keys.ts'
import type { AgentPassports } from '../agents/access/passports/agent-passports.ts'
import type { ApprovalPosture } from '../agents/access/posture/agent-shield-approval.ts'
import type { ReceiptSigner } from '../agents/evidence/receipts/receipt-signer.ts'
import type { ReceiptTransparency } from '../agents/evidence/transparency/receipt-transparency.ts'
import type { Machines } from '../agents/machines/machines.ts'
import type { AgentUses } from '../agents/uses/agent-uses.ts'
import type { RemoteMcp } from '../hosted-mcp/remote-mcp.ts'
import type { CloudTickets } from '../relay/cloud-tickets.ts'
import type { SiteEvidenceService } from '../site-evidence/site-evidence-service.ts'
import type { CiphertextStore } from '../store/ciphertext-store.ts'
import type { PrivacyPassIssuer } from '../token-issuer/token-issuer.ts'
import type { AuthConfig } from './auth-config.ts'

/** What the routes of the vault API work with. While a service is null, its routes do not exist. */
export interface Services {
  store: CiphertextStore
  /** Null with the development token. */
  accounts: AccountService | null
  /** Null with the development token. */
  agentCredentials: AgentCredentials | null
  /** Null with the development token. */
  agentUses: AgentUses | null
  /** Null with the development token. */
  machines: Machines | null
  posture: ApprovalPosture
  /** Null with the development token. */
  passports: AgentPassports | null
  /** Null with the development token. */
  intentKeys: AgentIntentKeys | null
  /** Null while the hosted MCP endpoint is off. */
  remoteMcp: RemoteMcp | null
  /** Null while there are no cloud tickets. */
  cloudTickets: CloudTickets | null
  /** Null where receipts aren't signed. */
  receiptSigner: ReceiptSigner | null
  /** Null where receipts aren't signed, and with the development token. */
  receiptTransparency: ReceiptTransparency | null
  /** Null when a mail provider sends the mail. */
  devOutbox: DevOutbox | null
  /** Null where deletions don't reach across applications. */
  deletion: DeletionConfig | null
  /** The clock of the accounts. */
  now: () => number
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
}
