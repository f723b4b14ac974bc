import type { DecryptedItem } from '@orvane-tavra/web-core'
import { useMemo } from 'react'
import { usePasswordHealth } from '../../../lib/use-password-health.ts'
import type { PasswordState } from './security-rows.ts'

/** What is wrong with a login's password. Of all the others, only logins with the same one matter to it. */
export function usePasswordState(items: DecryptedItem[], item: DecryptedItem): PasswordState {
  const { report } = usePasswordHealth(useMemo(() => [item, ...othersAlike(items, item)], [items, item]))
  const issues = report?.find(({ itemId }) => itemId === item.record.id)?.issues ?? []
  return { issues, isPending: report?.strengthPending ?? true }
}

/** A conflict copy and its source are one login, of which the list has only the source. */
function othersAlike(items: DecryptedItem[], { record: { id }, payload: { password, conflictOf } }: DecryptedItem) {
  return items.filter(({ record, payload }) => payload.password === password && ![id, conflictOf].includes(record.id))
}
