import type {
  IncomingVaultShare,
  ItemRecord,
  ItemRotationPlan,
  ItemShare,
  KeyBundle,
  SharingIdentity,
  SiteContinuityEvidence,
  SyncAnswer,
  VaultKeyEnvelope,
  VaultMembership,
  VaultRecord,
  VaultRotationPlan,
  WriteResult,
} from '../records/index.ts'
import { AgentApi } from './agent-client.ts'
import { pathTo } from './api-requests.ts'
import { assertFromServer } from './from-server.ts'

/** A client for the vault server's API. It doesn't look into the records that it carries. */
export class OrvaneTavraApi extends AgentApi {
  /**
   * Called with the body of every accepted write to the vault or to what is shared. From then on the server must serve its
   * records, or newer ones.
   */
  onTaken?: (write: object) => void

  // The vault's records

  getKeyBundle(): Promise<KeyBundle | null> {
    return this.recordOrNull('/api/key-bundle')
  }

  /**
   * The changes after a cursor; 0 reads the whole feed. With `newestItems` the server leaves out the earlier versions of
   * items. An older server doesn't know that yet and answers with every version.
   */
  async sync(after = 0, { newestItems = false } = {}): Promise<SyncAnswer> {
    const answer = await this.read<SyncAnswer>(`/api/sync?after=${after}${newestItems ? '&items=newest' : ''}`)
    assertFromServer(Array.isArray(answer.changes))
    return answer
  }

  putKeyBundle(record: KeyBundle, ifRevision: number | null = null): Promise<WriteResult<KeyBundle>> {
    return this.#put('/api/key-bundle', { record, ifRevision })
  }

  putVault(record: VaultRecord, ifRevision: number | null = null): Promise<WriteResult<VaultRecord>> {
    return this.#put(pathTo`/api/vaults/${record.id}`, { record, ifRevision })
  }

  putItem(record: ItemRecord, ifRevision: number | null = null): Promise<WriteResult<ItemRecord>> {
    return this.#put(pathTo`/api/items/${record.id}`, { record, ifRevision })
  }

  // Sharing

  getSharingIdentity(userId = this.userId): Promise<SharingIdentity | null> {
    const own = userId === this.userId
    return this.recordOrNull(own ? '/api/sharing/identity' : pathTo`/api/sharing/identity/${userId}`)
  }

  putSharingIdentity(record: SharingIdentity, ifRevision: number | null = null): Promise<{ record: SharingIdentity }> {
    return this.#put('/api/sharing/identity', { record, ifRevision })
  }

  commitVaultShare(
    vaultId: string,
    membership: VaultMembership,
    envelope: VaultKeyEnvelope,
    ifRevision: number | null = null,
  ): Promise<IncomingVaultShare> {
    return this.#put(pathTo`/api/sharing/vaults/${vaultId}/shares`, { membership, envelope, ifRevision })
  }

  listVaultMemberships(vaultId: string): Promise<VaultMembership[]> {
    return this.records(pathTo`/api/sharing/vaults/${vaultId}/members`)
  }

  commitVaultRotation(
    vaultId: string,
    plan: VaultRotationPlan,
  ): Promise<{ generation: number; vault: VaultRecord; items: ItemRecord[]; itemShares: ItemShare[] }> {
    return this.#put(pathTo`/api/sharing/vaults/${vaultId}/rotate`, { plan })
  }

  getSharedVaultSnapshot(vaultId: string): Promise<IncomingVaultShare & { vault: VaultRecord; items: ItemRecord[] }> {
    return this.read(pathTo`/api/sharing/vaults/${vaultId}/snapshot`)
  }

  listIncomingVaultShares(): Promise<IncomingVaultShare[]> {
    return this.records('/api/sharing/incoming/vaults')
  }

  listIncomingItemShares(): Promise<ItemShare[]> {
    return this.records('/api/sharing/incoming/items')
  }

  putItemShare(
    itemId: string,
    recipientUserId: string,
    record: ItemShare,
    ifRevision: number | null = null,
  ): Promise<{ record: ItemShare }> {
    return this.#put(pathTo`/api/sharing/items/${itemId}/recipients/${recipientUserId}`, { record, ifRevision })
  }

  listItemShares(itemId: string): Promise<ItemShare[]> {
    return this.records(pathTo`/api/sharing/items/${itemId}/recipients`)
  }

  commitItemShareRotation(
    itemId: string,
    plan: ItemRotationPlan,
  ): Promise<{ generation: number; item: ItemRecord; shares: ItemShare[] }> {
    return this.#put(pathTo`/api/sharing/items/${itemId}/rotate`, { plan })
  }

  getSharedItem(itemId: string): Promise<{ share: ItemShare; item: ItemRecord }> {
    return this.read(pathTo`/api/sharing/items/${itemId}`)
  }

  // Registration records

  /** What the public record says about a registered domain. */
  checkSiteContinuity(domain: string): Promise<{ version: 1; evidence: SiteContinuityEvidence }> {
    return this.send('POST', '/api/site-continuity/check', { domain })
  }

  // The account's deletion. Between the two requests the caller makes the OPAQUE proof of the password.

  startAccountDeletion(startLoginRequest: string): Promise<{ loginId: string; loginResponse: string }> {
    return this.send('POST', '/api/auth/account/delete/start', { startLoginRequest })
  }

  finishAccountDeletion(loginId: string, finishLoginRequest: string): Promise<{ ok: true }> {
    return this.send('POST', '/api/auth/account/delete/finish', { loginId, finishLoginRequest })
  }

  async #put<Answer>(path: string, body: object): Promise<Answer> {
    const answer = await this.send<Answer>('PUT', path, body)
    this.onTaken?.(body)
    return answer
  }
}
