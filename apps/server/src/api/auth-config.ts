import type { AccountService } from '../accounts/account-service.ts'
import type { DevOutbox } from '../accounts/mail/dev-outbox.ts'
import type { AccountsSiteSettings } from '../accounts-site/authority-v1.ts'
import type { DelegationSettings } from '../accounts-site/back-channel/back-channel-server.ts'
import type { DeletionConfig } from '../accounts-site/deletion/assemble-deletion.ts'
import type { OidcConfig } from '../accounts-site/openid/provider.ts'
import type { SignedUses } from '../agents/uses/signed-uses/intent-audience.ts'
import type { RemoteMcpOptions } from '../hosted-mcp/remote-mcp.ts'

/** How callers prove who they are. A host may build it by itself. */
export type AuthConfig = AccountsAuth | DevTokenAuth

export interface AccountsAuth extends CommonAuth {
  /** People sign in to their accounts. */
  mode: 'accounts'
  accounts: AccountService
  /** Where the mail goes while there is no mail provider. */
  devOutbox?: DevOutbox | null
  /** Turns the accounts site's routes on. */
  v1?: AccountsSiteSettings | null
  /** The applications that sign people in through that site. */
  delegation?: DelegationSettings | null
  /** The OpenID Connect provider on that site. */
  oidc?: OidcConfig | null
  /** Lets agents sign what they want to use. Absent counts as off. */
  useIntentV2?: SignedUses
  /** The exact HTTPS origin of the hosted MCP endpoint. Needed where `remoteMcp` turns that on. */
  publicOrigin?: string | null
  /** What a host changes of the hosted MCP endpoint. */
  remoteMcpOptions?: Partial<RemoteMcpOptions>
  /** Deletion across applications. No setting turns it on: a host assembles it. */
  deletion?: DeletionConfig | null
}

export interface DevTokenAuth extends CommonAuth {
  /** Every caller shows the one development token and says which user it is. */
  mode: 'dev-token'
  token: string
}

interface CommonAuth {
  /** Believes the addresses and protocols that a proxy in front reports; absent counts as no. */
  trustProxy?: boolean
  /** Lets a person's session make the older calls on behalf of an agent; absent counts as yes. */
  agentLegacyUserReserve?: boolean
  /** The owner has to approve every use by an agent. When absent, the environment says so. */
  agentShieldRequireApproval?: boolean | null
  /** The owner has to approve every use whose category isn't "read". When absent, the environment says so. */
  agentApprovalCategories?: boolean | null
  production?: boolean
  /** Lets AI clients connect through the hosted MCP endpoint; absent counts as no. Only in accounts mode. */
  remoteMcp?: boolean
}
