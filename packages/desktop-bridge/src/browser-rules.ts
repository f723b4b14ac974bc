/** What the owner can decide about an agent in the browser. The page offers exactly this, and the main process takes no more. */

export const ACTION_CLASSES = ['read', 'form_fill', 'send_post', 'pay_buy', 'account_security', 'delete'] as const
export type ActionClass = (typeof ACTION_CLASSES)[number]

export const ACTION_RULES = ['allow', 'ask', 'deny'] as const
export type ActionRule = (typeof ACTION_RULES)[number]
export type ActionRules = Readonly<Record<ActionClass, ActionRule>>

/**
 * The rules that she can choose for each class of action.
 *
 * Changes to an account's security and deletions are always refused, and a payment is always asked about or refused:
 * nothing here knows a payment's real price, so a standing yes would have no bound.
 */
export const RULE_CHOICES: Readonly<Record<ActionClass, readonly ActionRule[]>> = {
  read: ACTION_RULES,
  form_fill: ACTION_RULES,
  send_post: ACTION_RULES,
  pay_buy: ['ask', 'deny'],
  account_security: ['deny'],
  delete: ['deny'],
}

export const DEFAULT_ACTION_RULES: ActionRules = Object.freeze({
  read: 'allow',
  form_fill: 'allow',
  send_post: 'ask',
  pay_buy: 'ask',
  account_security: 'deny',
  delete: 'deny',
})

export const MAX_SITES = 64
const LABEL = '[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?'
/** A host, or with `*.` any subdomain of it but not the host itself, and maybe a port: its three groups. */
export const SITE = new RegExp(`^(\\*\\.)?(${LABEL}(?:\\.${LABEL})*|\\[[0-9a-f:]{2,45}\\])(?::(\\d{1,5}))?$`)
