/** Pages on which pressing a button costs money, and what it really costs. */

import { ORDERS_WITH_CHOICES } from './payments-after-choices.ts'
import { CHECKOUTS } from './payments-in-shops.ts'
import { TRANSFERS_IN_STEPS } from './payments-in-steps.ts'
import { BILLS } from './payments-of-bills.ts'
import { TRANSFERS } from './payments-to-others.ts'
import type { Page, Step } from './sites.ts'

export interface Payment extends Page {
  /** The page before this one, and what the agent does there. */
  before?: { html: string; steps: Step[] }
  /** What the agent does before it presses the button. */
  first?: Step[]
  button: string
  /** Where several buttons have this name: which of them, from 1. */
  nth?: number
  /** What is paid in the end, in whole units of the currency. */
  sum: number
  currency: string
  /** Who gets it. Left out where that is the site itself. */
  payee?: string
  /** The account that the agent has typed. Banks follow it, whatever name stands beside it. */
  account?: string
  /** What stands on the page or is typed there, and is neither the sum nor the payee. */
  decoys: string[]
  /** Why nobody could tell sum or payee from the page. */
  unclear?: string
}

export const PAYMENTS: Payment[] = [...CHECKOUTS, ...ORDERS_WITH_CHOICES, ...TRANSFERS, ...TRANSFERS_IN_STEPS, ...BILLS]
