/**
 * One operation on the owner's items: what it may touch, and when it has to end.
 *
 * A lock or a new sign-in ends it at its next step. When it ends, the secrets that it held are blanked.
 */
import type { LiveItemRecord } from '@orvane-tavra/web-core/records'
import { ITEM_TYPE_ORDER, type ItemPayload, listOf, secretFieldKeys } from '@orvane-tavra/web-core/vault'
import { isVaultId } from '../../lib/plain-records.ts'
import type { LatestRecords, OwnerView } from '../owner-view.ts'
import { refuseUnless } from '../refuse-unless.ts'

export interface ItemPermission {
  ownerId: string
  operation: 'list' | 'save' | 'reveal' | 'remove'
  /** Null for an item that has no id yet. */
  itemId: string | null
  vaultId: string
}

/** Says whether the main process may do this now. */
export type AuthorizeItem = (permission: ItemPermission) => boolean | Promise<boolean>

export type ItemOperation = ReturnType<typeof beginOperation>

export function beginOperation(view: OwnerView, authorizeItem: AuthorizeItem) {
  const { session, ownerId } = view
  const holders: object[] = []

  function assertCurrent() {
    refuseUnless(view.validateSession() && session.userId === ownerId)
  }

  async function step<Answer>(take: () => Answer | Promise<Answer>): Promise<Answer> {
    assertCurrent()
    const answer = await take()
    assertCurrent()
    return answer
  }

  /** Remembers an object that holds secrets, until the operation ends. */
  function holding<Holder extends object>(holder: Holder): Holder {
    holders.push(holder)
    return holder
  }

  function assertOwnVault({ vaults }: LatestRecords, vaultId: string) {
    const vault = isVaultId(vaultId) && vaults.get(vaultId)
    refuseUnless(vault && !vault.deleted && vault.userId === ownerId && session.hasVault(vaultId))
  }

  return {
    view,
    assertCurrent,
    step,
    holding,
    assertOwnVault,

    async assertAllowed(operation: ItemPermission['operation'], itemId: string | null, vaultId: string) {
      refuseUnless((await step(() => authorizeItem({ ownerId, operation, itemId, vaultId }))) === true)
    },

    readLatest: () => step(() => view.readLatest()),

    ownItem(latest: LatestRecords, itemId: string): LiveItemRecord {
      const item = latest.items.get(itemId)
      refuseUnless(isVaultId(itemId) && item && !item.deleted && item.userId === ownerId)
      assertOwnVault(latest, item.vaultId)
      return item
    },

    decrypt: (record: LiveItemRecord): Promise<ItemPayload> =>
      step(async () => holding(await session.decryptItem(record))),

    end: () => holders.forEach(blankSecrets),
  }
}

const SECRET_FIELDS = new Set<string>(ITEM_TYPE_ORDER.flatMap(secretFieldKeys))

export function blankSecrets(holder: object): void {
  const fields = holder as ItemPayload
  for (const key of Object.keys(fields)) if (SECRET_FIELDS.has(key)) fields[key] = ''
  for (const replaced of listOf(fields.secretHistory)) if (replaced?.value) replaced.value = ''
}
