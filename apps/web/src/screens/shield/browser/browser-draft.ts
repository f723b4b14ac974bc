/** What the owner fills in for a new browser session, and what is wrong with it. */
import {
  type ActionClass,
  type ActionRule,
  type ActionRules,
  type BrowserSessionRequest,
  DEFAULT_ACTION_RULES,
  MAX_SITES,
  SITE,
} from '@orvane-tavra/desktop-bridge'
import type { LoginChoices } from './login-choices.ts'

/**
 * Holds the fields as typed. Sites become a list, and the login's name an id, only when the draft
 * is checked or sent.
 */
export interface BrowserDraft {
  sites: string
  /** The name of a saved login. */
  login: string
  purpose: string
  /**
   * One of the lengths in `SESSION_LENGTHS`, or the select has no option to show for it.
   */
  minutes: number
  rules: ActionRules
}

/**
 * The `Record` type makes a class without a label a type error. The activity table takes its
 * action names from here too.
 */
export const ACTION_LABELS: Readonly<Record<ActionClass, string>> = {
  read: 'Read pages',
  form_fill: 'Fill in forms',
  send_post: 'Send or post',
  pay_buy: 'Pay or buy',
  account_security: 'Change account settings or security',
  delete: 'Delete',
}

export const RULE_LABELS: Readonly<Record<ActionRule, string>> = { allow: 'Allow', ask: 'Ask me', deny: 'Never' }

export const SESSION_LENGTHS: readonly { minutes: number; label: string }[] = [
  { minutes: 30, label: '30 minutes' },
  { minutes: 60, label: '1 hour' },
  { minutes: 240, label: '4 hours' },
  { minutes: 1440, label: '24 hours' },
]

/**
 * One shared object, used again after each start, so it must be copied and not changed in place.
 */
export const EMPTY_BROWSER_DRAFT: BrowserDraft = {
  sites: '',
  login: '',
  purpose: '',
  minutes: 60,
  rules: DEFAULT_ACTION_RULES,
}

/**
 * Lower case comes before the `Set`, so "Shop.example shop.example" gives one site. The filter
 * drops the empty pieces that separators at either end leave.
 */
function siteList(text: string): string[] {
  return [
    ...new Set(
      text
        .toLowerCase()
        .split(/[\s,]+/)
        .filter(Boolean),
    ),
  ]
}

/** Returns what has to change first, or an empty text. */
export function browserSessionProblem({ sites, login }: BrowserDraft, logins: LoginChoices): string {
  const hosts = siteList(sites)
  if (hosts.length === 0) return 'Add at least one site, like shop.example.'
  // Counted without duplicates. The sentence below spells the limit out, so it has to change along
  // with `MAX_SITES`.
  if (hosts.length > MAX_SITES || !hosts.every((host) => SITE.test(host))) {
    return 'Write up to 64 sites like shop.example or *.shop.example, without https:// and without a path.'
  }
  // A blank login is fine, as a session can do without one.
  if (login.trim() && !logins.has(login.trim())) return 'Choose a saved login from your vault.'
  return ''
}

/**
 * Expects a draft that `browserSessionProblem` has passed: a login name that isn't in the map
 * becomes null here, with no error. A blank purpose adds no key at all.
 */
export function browserSessionRequest(draft: BrowserDraft, logins: LoginChoices): BrowserSessionRequest {
  const { sites, login, purpose, minutes, rules } = draft
  return {
    ...(purpose.trim() && { purpose: purpose.trim() }),
    itemId: logins.get(login.trim()) ?? null,
    allowedHosts: siteList(sites),
    actionRules: rules,
    expiresInMinutes: minutes,
  }
}
