import type { VaultRecord } from '@orvane-tavra/web-core/records'
import { useMemo } from 'react'
import type { Access } from '../../lib/sharing-views.ts'
import { type OnListAccess, useAccessList } from '../sharing/share/use-access-list.ts'

interface VaultAccessProps {
  id: string
  vault: VaultRecord
  onListAccess: OnListAccess
}

/** Says who can open a vault, and nothing while that isn't known. A refresh brings a new record, so it asks again. */
export function VaultAccess({ id, vault, onListAccess }: VaultAccessProps) {
  const target = useMemo(() => ({ type: 'vault', vault }) as const, [vault])
  const { people, problem } = useAccessList(target, onListAccess)
  return <small id={id}>{people && !problem ? accessText(people) : '\u00a0'}</small>
}

function accessText({ length }: Access[]): string {
  if (length === 0) return 'Only you'
  return `Shared with ${length} ${length === 1 ? 'person' : 'people'}`
}
