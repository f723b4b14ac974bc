import { sentenceOf } from '../../lib/sentence-of.ts'
import type { ChangeProblem, People } from '../../lib/sharing-views.ts'

/** How the server says that another device has changed the same thing meanwhile. */
const OVERTAKEN: readonly unknown[] = ['revision_conflict', 'forbidden']

const TOO_LARGE =
  'This is too large to get new keys in one step, so nobody has lost access. Delete large notes that you can spare, and try again.'

/** Why access was neither given nor taken. */
export function whyNotChanged(error: unknown): ChangeProblem {
  const isOvertaken = OVERTAKEN.includes(Object(error).code)
  return { text: isOvertaken ? 'Another device changed this at the same time. Try again.' : sentenceOf(error) }
}

/** Why access was not revoked. The changed key of somebody who keeps access can be a reason too. */
export function whyNotRevoked(
  error: unknown,
  ownUserId: string,
  leaving: People,
  seenUserIds: readonly string[],
): ChangeProblem {
  const { message, userId, isKeyUnusable } = Object(error)
  if (message === 'request body too large') return { text: TOO_LARGE }
  // The person's own key can be the reason as well. The advice below would then ask them to share with themselves.
  if (!userId || userId === ownUserId) return whyNotChanged(error)

  if (isKeyUnusable) {
    const together: People = [...leaving, userId]
    return {
      text: `${message}. That key can't be used any more, but you can revoke ${listOf(together)} together.`,
      together,
    }
  }
  // Somebody who has only a single item must not get the whole vault because of this advice.
  const share = seenUserIds.includes(userId) ? 'Share' : 'Share their item'
  return {
    text: `${message}. ${share} with ${userId} again using their sharing code to verify their key, then revoke again.`,
  }
}

export function listOf(people: readonly string[]): string {
  return new Intl.ListFormat('en').format(people)
}
