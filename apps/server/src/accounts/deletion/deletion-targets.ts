import type { AppId } from '../../memberships/app-memberships.ts'

/** What people can have deleted, and in which applications each of these actions deletes. */
export const DELETION_TARGETS = Object.freeze({
  'mirel-data-delete': ['mirel'],
  'tavra-data-delete': ['tavra'],
  /** Also deletes in Kol when the account has a membership there. */
  'account-delete': ['mirel', 'tavra'],
} satisfies Record<string, readonly AppId[]>)

export type DeletionAction = keyof typeof DELETION_TARGETS

export function isDeletionAction(value: unknown): value is DeletionAction {
  return typeof value === 'string' && Object.hasOwn(DELETION_TARGETS, value)
}
