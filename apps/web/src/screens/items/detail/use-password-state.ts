import type { DecryptedItem } from '@orvane-tavra/web-core'
import { useMemo } from 'react'
import { usePasswordHealth } from '../../../lib/use-password-health.ts'
import type { PasswordState } from './security-rows.ts'

/** What is wrong with a login's password. Of all the others, only logins with the same one matter to it. */
export function usePasswordState(items: DecryptedItem[], item: DecryptedItem): PasswordState {
  const { password } = item.payload
  const alike = useMemo(() => items.filter(({ payload }) => payload.password === password), [items, password])
  const { report } = usePasswordHealth(alike)
  const issues = report?.find(({ itemId }) => itemId === item.record.id)?.issues ?? []
  return { issues, isPending: report?.strengthPending ?? true }
}
