/**
 * What the owner lets an agent do in a browser session: a rule for each class of action.
 *
 * Changes to an account's security and deletions are always refused, and a payment is always asked about or refused:
 * nothing here knows a payment's real price, so a standing yes would have no bound. Rules that say otherwise are
 * malformed, never looser.
 */

export const ACTION_CLASSES = ['read', 'form_fill', 'send_post', 'pay_buy', 'account_security', 'delete'] as const
export const RULE_MODES = ['allow', 'ask', 'deny'] as const

export type ActionClass = (typeof ACTION_CLASSES)[number]
/** An action that can't be classified is `unknown`: it takes no rule, and the owner is asked. */
export type JudgedClass = ActionClass | 'unknown'
export type RuleMode = (typeof RULE_MODES)[number]
export type ActionRules = Record<ActionClass, RuleMode>

export const DEFAULT_ACTION_RULES: Readonly<ActionRules> = Object.freeze({
  read: 'allow',
  form_fill: 'allow',
  send_post: 'ask',
  pay_buy: 'ask',
  account_security: 'deny',
  delete: 'deny',
})

export const NEVER_CLASSES: readonly string[] = ['account_security', 'delete']
export const NO_ALLOW_CLASSES: readonly string[] = ['pay_buy']

export class ActionRulesError extends Error {
  readonly code = 'action_rules_invalid'
}

/** Returns a rule for each class; a class that the input leaves out has its default. */
export function normalizeActionRules(input?: unknown): ActionRules {
  const rules = { ...DEFAULT_ACTION_RULES }
  if (input === undefined || input === null) return rules
  if (!isPlainObject(input)) throw new ActionRulesError('action rules must be a plain object')
  for (const [name, mode] of Object.entries(input)) {
    if (!isActionClass(name)) throw new ActionRulesError('unknown action class')
    if (!isRuleMode(mode)) throw new ActionRulesError('unknown rule mode')
    if (NEVER_CLASSES.includes(name) && mode !== 'deny') {
      throw new ActionRulesError('this class can never be allowed')
    }
    if (NO_ALLOW_CLASSES.includes(name) && mode === 'allow') throw new ActionRulesError('payments always ask')
    rules[name] = mode
  }
  return rules
}

/** Reads the rules anew, so that no object made by hand gets around their fixed limits. */
export function decideAction(rules: unknown, actionClass: string): RuleMode {
  const normalized = normalizeActionRules(rules)
  return isActionClass(actionClass) ? normalized[actionClass] : 'ask'
}

function isActionClass(value: unknown): value is ActionClass {
  return ACTION_CLASSES.includes(value as ActionClass)
}

function isRuleMode(value: unknown): value is RuleMode {
  return RULE_MODES.includes(value as RuleMode)
}

function isPlainObject(value: unknown): value is object {
  if (typeof value !== 'object' || value === null) return false
  const prototype = Object.getPrototypeOf(value)
  return prototype === null || prototype === Object.prototype
}
