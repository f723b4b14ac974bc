/** What is to be deleted in a deletion across applications. */
import type { AppId } from '../../memberships/app-memberships.ts'
import type { DeletionAction } from './deletion-targets.ts'

/** The generations of the memberships that a deletion is meant for, by application; null without a membership. */
export interface Generations {
  mirel: number | null
  tavra: number | null
  /** Only when the whole account is deleted and has a membership there. */
  kol?: number | null
}

/** What an intent says, apart from who signed it and when. */
export interface DeletionOrder {
  /** The application that is told to delete, or "accounts" for the order that a person gives. */
  aud: 'accounts' | AppId
  /** The account's id. */
  sub: string
  action: DeletionAction
  generations: Generations
  operationId: string
}

/** Returns the order as a signed intent. */
export type SignIntent = (order: DeletionOrder) => string

export const INTENT_LIFETIME_SECONDS = 60
