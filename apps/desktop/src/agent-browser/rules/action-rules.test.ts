/*
 * Checks how an owner's rules are laid over the defaults, which input is refused with which
 * message, and what is decided for an action. `decideAction` normalizes its rules on each call, so
 * malformed rules fail there as well.
 */
import { DEFAULT_ACTION_RULES } from '@orvane-tavra/desktop-bridge'
import { expect, it } from 'vitest'
import { ActionRulesError, decideAction, normalizeActionRules } from './action-rules.ts'

it.each([
  ['nothing', undefined, {}],
  ['null', null, {}],
  ['no rule', {}, {}],
  ['one stricter rule', { pay_buy: 'deny' }, { pay_buy: 'deny' }],
  ['an object without a prototype', Object.assign(Object.create(null), { send_post: 'allow' }), { send_post: 'allow' }],
])('%s leaves the other defaults', (_what, input, changed) => {
  expect(normalizeActionRules(input)).toEqual({ ...DEFAULT_ACTION_RULES, ...changed })
})

// The class is checked first, then the mode, then whether that class may have it. So "ask" for
// `delete` passes as a known mode and fails only at the last step. `JSON.parse` makes "__proto__"
// a key of the object's own, which an object literal would not.
it.each([
  ['a list', [], 'action rules must be a plain object'],
  ['a map', new Map(), 'action rules must be a plain object'],
  ['a text', 'allow', 'action rules must be a plain object'],
  ['a rule for what nobody could classify', { unknown: 'allow' }, 'unknown action class'],
  ['a key that every object has', JSON.parse('{"__proto__":"allow"}'), 'unknown action class'],
  ['a mode in capitals', { read: 'ALLOW' }, 'unknown rule mode'],
  ['a mode in a list', { read: ['allow'] }, 'unknown rule mode'],
  ['asking before a deletion', { delete: 'ask' }, 'this class can never be allowed'],
  ['security changes', { account_security: 'allow' }, 'this class can never be allowed'],
  ['payments without a question', { pay_buy: 'allow' }, 'payments always ask'],
])('refuses %s', (_what, input, message) => {
  expect(() => normalizeActionRules(input)).toThrow(new ActionRulesError(message))
})

// A class is looked up in the list of classes, not in the rules object. So "constructor", which
// every ordinary object inherits, gets "ask" like any other unknown name.
it.each([
  [undefined, 'read', 'allow'],
  [{ read: 'deny' }, 'read', 'deny'],
  [{ read: 'allow' }, 'delete', 'deny'],
  [{ send_post: 'allow' }, 'send_post', 'allow'],
  [undefined, 'unknown', 'ask'],
  [undefined, '', 'ask'],
  [undefined, 'constructor', 'ask'],
])('under %o, %s means %s', (rules, actionClass, decision) => {
  expect(decideAction(rules, actionClass)).toBe(decision)
})

it('decides nothing by an object that allows what is never allowed', () => {
  // The question is about `read`, whose rule is fine, but one forbidden rule makes the whole
  // object invalid.
  expect(() => decideAction({ ...DEFAULT_ACTION_RULES, delete: 'allow' }, 'read')).toThrow(ActionRulesError)
})
