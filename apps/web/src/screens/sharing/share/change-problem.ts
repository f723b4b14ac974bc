import { sentenceOf } from '../../../lib/sentence-of.ts'
import type { Owner, People, ShareTarget } from './access.ts'
import { lookUpRecipient } from './recipient.ts'

export interface ChangeProblem {
  text: string
  /** Who can only lose access together. */
  together?: People
}

/** How the server says that another device has changed the same thing meanwhile. */
const OVERTAKEN: readonly unknown[] = ['revision_conflict', 'forbidden']

/** Why access was neither given nor taken. */
export function whyNotChanged(error: unknown): ChangeProblem {
  const isOvertaken = OVERTAKEN.includes(Object(error).code)
  return { text: isOvertaken ? 'Another device changed this at the same time. Try again.' : sentenceOf(error) }
}

/** The same for a revocation, which the key of somebody who keeps access can stop. */
export async function whyNotRevoked(
  error: unknown,
  { api }: Pick<Owner, 'api'>,
  target: ShareTarget,
  leaving: People,
): Promise<ChangeProblem> {
  const { message, userId } = Object(error)
  // The person's own key can stop it too, and nobody can share with themselves.
  if (!userId || userId === api.userId) return whyNotChanged(error)

  // A key that can't even be looked up can't be verified again. Only from a vault can several people go at once.
  const isUsable = target.type === 'item' || (await lookUpRecipient(api, userId).then(Boolean, () => false))
  if (isUsable) {
    const advice = `Share with ${userId} again using their sharing code to verify their key, then revoke again.`
    return { text: `${message}. ${advice}` }
  }
  const together: People = [...leaving, userId]
  return {
    text: `${message}. That key can't be used any more, but you can revoke ${listOf(together)} together.`,
    together,
  }
}

export function listOf(people: readonly string[]): string {
  return new Intl.ListFormat('en').format(people)
}
