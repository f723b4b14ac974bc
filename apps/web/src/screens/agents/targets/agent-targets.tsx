/** What the items and vaults that agents may use are called, and how they look. The server knows only their ids. */
import type { GrantTarget } from '@orvane-tavra/agent-broker'
import { BrandTile } from '@orvane-tavra/tavra-ui'
import type { DecryptedItem, ItemPayload } from '@orvane-tavra/web-core'
import { itemNames, tellingUsernames } from '@orvane-tavra/web-core/agent-console'

export interface AgentTargets {
  /** "Deleted item" for an item that isn't there any more. */
  label(target: GrantTarget): string
  payload(target: GrantTarget): ItemPayload | undefined
  /** The user name where the title alone is that of several items, or else an empty text. The label has it too. */
  username(target: GrantTarget): string
  /** Whether both are the same, or one is the vault in which the other lies. */
  overlap(one: GrantTarget, other: GrantTarget): boolean
}

export function agentTargets(items: readonly DecryptedItem[]): AgentTargets {
  const payloads = new Map(items.map(({ record, payload }) => [record.id, payload]))
  const names = itemNames(items)
  const usernames = tellingUsernames(items)
  const vaultIds = new Map(items.map(({ record }) => [record.id, record.vaultId]))
  const vaultOf = ({ type, id }: GrantTarget) => (type === 'vault' ? id : vaultIds.get(id))
  const payload = ({ type, id }: GrantTarget) => (type === 'item' ? payloads.get(id) : undefined)
  return {
    payload,
    username: ({ type, id }) => (type === 'item' && usernames.get(id)) || '',
    label: ({ type, id }) => (type === 'vault' ? 'Entire vault' : (names.get(id) ?? 'Deleted item')),
    overlap: (one, other) => (one.type === other.type ? one.id === other.id : vaultOf(one) === vaultOf(other)),
  }
}

interface TargetTileProps {
  targets: AgentTargets
  target: GrantTarget
  size?: 'small' | 'large'
}

/** Decoration: the item's tile, or the first letter of what the target is called. */
export function TargetTile({ targets, target, size }: TargetTileProps) {
  const payload = targets.payload(target)
  if (payload) return <BrandTile payload={payload} size={size} />
  return (
    <span className={size ? `tile tile-letter tile-${size}` : 'tile tile-letter'} aria-hidden="true">
      {targets.label(target)[0]}
    </span>
  )
}
