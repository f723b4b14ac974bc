import type { DecryptedItem } from '@orvane-tavra/web-core'
import { useMemo } from 'react'
import { usePasswordHealth } from '../../../lib/use-password-health.ts'
import type { PasswordState } from './security-rows.ts'

/** What is wrong with a login's password. The other logins matter only where they have the same password. */
export function usePasswordState(items: DecryptedItem[], item: DecryptedItem): PasswordState {
  const { report } = usePasswordHealth(useMemo(() => [item, ...othersWithSamePassword(items, item)], [items, item]))
  const issues = report?.find(({ itemId }) => itemId === item.record.id)?.issues ?? []
  return { issues, isPending: report?.strengthPending ?? true }
}

/** The other logins with the same password. A conflict copy and its source count as one login. */
function othersWithSamePassword(items: DecryptedItem[], item: DecryptedItem) {
  const { id } = item.record
  const { password, conflictOf } = item.payload
  return items.filter(({ record, payload }) => payload.password === password && ![id, conflictOf].includes(record.id))
}
