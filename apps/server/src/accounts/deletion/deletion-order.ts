/** What a deletion across applications is told to delete. */
import type { AppId } from '../../store/app-memberships.ts'
import type { DeletionAction } from './deletion-targets.ts'

/** The memberships that a deletion is meant for, by application; null where the account has none. */
export interface Generations {
  mirel: number | null
  tavra: number | null
  /** Only for a whole account that is enrolled there. */
  kol?: number | null
}

/** What an intent says, apart from who signed it and when. */
export interface DeletionOrder {
  /** An application is told to delete; "accounts" takes a person's own wish to. */
  aud: 'accounts' | AppId
  /** The account. */
  sub: string
  action: DeletionAction
  generations: Generations
  operationId: string
}

/** Answers the order as a signed intent. */
export type SignIntent = (order: DeletionOrder) => string

export const INTENT_LIFETIME_SECONDS = 60
