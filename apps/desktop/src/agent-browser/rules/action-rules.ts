/** What the owner lets an agent do in a browser session. Rules that go beyond what she can choose are malformed, never looser. */
import {
  ACTION_CLASSES,
  ACTION_RULES,
  type ActionClass,
  type ActionRule,
  type ActionRules,
  DEFAULT_ACTION_RULES,
  RULE_CHOICES,
} from '@orvane-tavra/desktop-bridge'

/** An action that can't be classified is `unknown`: it takes no rule, and the owner is asked. */
export type JudgedClass = ActionClass | 'unknown'

export class ActionRulesError extends Error {
  readonly code = 'action_rules_invalid'
}

/** Returns a rule for each class; a class that the input leaves out has its default. */
export function normalizeActionRules(input?: unknown): ActionRules {
  const rules = { ...DEFAULT_ACTION_RULES }
  if (input === undefined || input === null) return rules
  if (!isPlainObject(input)) throw new ActionRulesError('action rules must be a plain object')
  for (const [name, rule] of Object.entries(input)) {
    if (!isActionClass(name)) throw new ActionRulesError('unknown action class')
    if (!ACTION_RULES.includes(rule)) throw new ActionRulesError('unknown rule mode')
    if (!RULE_CHOICES[name].includes(rule)) {
      throw new ActionRulesError(name === 'pay_buy' ? 'payments always ask' : 'this class can never be allowed')
    }
    rules[name] = rule
  }
  return rules
}

/** Reads the rules anew, so that no object made by hand gets around their fixed limits. */
export function decideAction(rules: unknown, actionClass: string): ActionRule {
  const normalized = normalizeActionRules(rules)
  return isActionClass(actionClass) ? normalized[actionClass] : 'ask'
}

function isActionClass(value: unknown): value is ActionClass {
  return ACTION_CLASSES.includes(value as ActionClass)
}

function isPlainObject(value: unknown): value is object {
  if (typeof value !== 'object' || value === null) return false
  const prototype = Object.getPrototypeOf(value)
  return prototype === null || prototype === Object.prototype
}
