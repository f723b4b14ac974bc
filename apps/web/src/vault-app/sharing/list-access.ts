/*
 * Combines the server's vault memberships and item shares into one entry per person. A vault needs
 * its active members alone, while an item also merges in its own active shares, keyed by user id.
 */
import type { OrvaneTavraApi } from '@orvane-tavra/web-core'
import type { Access, ShareTarget } from '../../lib/sharing-views.ts'
import type { App } from '../app.ts'
import { stepsOf } from '../steps.ts'

/** Who else can open a vault or an item of the person's. */
export async function listAccess(app: App, target: ShareTarget): Promise<Access[]> {
  const { api } = app
  const step = stepsOf(app)
  if (target.type === 'vault') return step(listMembers(api, target.vault.id))

  const { id, vaultId } = target.item.record
  const [shares, members] = await step(Promise.all([api.listItemShares(id), listMembers(api, vaultId)]))
  const people = new Map<string, Access>()
  for (const { userId } of members) people.set(userId, { userId, generation: null, hasVault: true })
  // Comes after the members, so that the spread keeps `hasVault`: a member who also has the item
  // at generation 2 ends as `generation: 2, hasVault: true`, not as two entries.
  for (const { recipientUserId: userId, generation } of shares.filter(isActive)) {
    people.set(userId, { ...people.get(userId), userId, generation })
  }
  return [...people.values()]
}

async function listMembers(api: OrvaneTavraApi, vaultId: string): Promise<Access[]> {
  const members = await api.listVaultMemberships(vaultId)
  return members.filter(isActive).map(({ memberUserId, generation }) => ({ userId: memberUserId, generation }))
}

const isActive = ({ status }: { status: string }) => status === 'active'
