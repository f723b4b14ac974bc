/** What the owner fills in for a new browser session, and what is wrong with it. */
import type { ActionClass, ActionRule, BrowserSessionRequest } from '@orvane-tavra/desktop-bridge'
import type { LoginChoices } from './login-choices.ts'

export type ActionRules = Readonly<Record<ActionClass, ActionRule>>

export interface BrowserDraft {
  sites: string
  /** The name of a saved login. */
  login: string
  purpose: string
  minutes: number
  rules: ActionRules
}

interface ActionChoice {
  id: ActionClass
  label: string
  /** Where there is only one, nobody can choose another. */
  choices: readonly ActionRule[]
}

const ANY: readonly ActionRule[] = ['allow', 'ask', 'deny']

export const ACTION_CHOICES: readonly ActionChoice[] = [
  { id: 'read', label: 'Read pages', choices: ANY },
  { id: 'form_fill', label: 'Fill in forms', choices: ANY },
  { id: 'send_post', label: 'Send or post', choices: ANY },
  { id: 'pay_buy', label: 'Pay or buy', choices: ['ask', 'deny'] },
  { id: 'account_security', label: 'Change account settings or security', choices: ['deny'] },
  { id: 'delete', label: 'Delete', choices: ['deny'] },
]

export const RULE_LABELS: Readonly<Record<ActionRule, string>> = { allow: 'Allow', ask: 'Ask me', deny: 'Never' }

export const SESSION_LENGTHS: readonly { minutes: number; label: string }[] = [
  { minutes: 30, label: '30 minutes' },
  { minutes: 60, label: '1 hour' },
  { minutes: 240, label: '4 hours' },
  { minutes: 1440, label: '24 hours' },
]

export const EMPTY_BROWSER_DRAFT: BrowserDraft = {
  sites: '',
  login: '',
  purpose: '',
  minutes: 60,
  rules: {
    read: 'allow',
    form_fill: 'allow',
    send_post: 'ask',
    pay_buy: 'ask',
    account_security: 'deny',
    delete: 'deny',
  },
}

const MAX_SITES = 64
const LABEL = '[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?'
const SITE = new RegExp(`^(?:\\*\\.)?(?:${LABEL}(?:\\.${LABEL})*|\\[[0-9a-f:]{2,45}\\])(?::\\d{1,5})?$`)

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
  if (hosts.length > MAX_SITES || !hosts.every((host) => SITE.test(host))) {
    return 'Write up to 64 sites like shop.example or *.shop.example, without https:// and without a path.'
  }
  if (login.trim() && !logins.has(login.trim())) return 'Choose a saved login from your vault.'
  return ''
}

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
