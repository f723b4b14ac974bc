/*
 * Compares both sentences of describeAccess word for word, since the text itself is the result.
 */
import { expect, it } from 'vitest'
import { type AccessRule, describeAccess } from './access-preview.ts'

// Operations come out in the order of the phrase table, so ['EDIT', 'USE'] reads "use … and change
// it", and a repeated USE is named once. A limit appears only for a whole number above 0: 1 gives
// "up to 1 time", while 0 and 1.5 are left out. A blank agent name falls back to "This agent". A
// whole vault drops "touch other items", so with all four operations allowed nothing is left to
// deny and `cannot` is empty. Approval mode 'none' changes the wording only where USE is among the
// operations.
it.each<[string, AccessRule, string, string]>([
  [
    'a use that goes unasked beside a change that doesn’t',
    {
      agentId: 'mail-sorter',
      targetLabel: 'Bank login',
      operations: ['EDIT', 'USE'],
      approvalMode: 'none',
      maxUses: 1,
    },
    'mail-sorter can use Bank login without seeing the value and change it, using it without asking, and only after you approve anything else, up to 1 time.',
    "It can't see the value or share it, or touch other items.",
  ],
  [
    'a whole vault for an agent without a name',
    { agentId: ' ', operations: ['SHARE', 'USE'], expiresLabel: '24 hours', maxUses: 3, wholeVault: true },
    'This agent can use this item without seeing the value and share it, each time after you approve, for 24 hours, up to 3 times.',
    "It can't see the value or edit it.",
  ],
  [
    'a change, which is approved whatever the rule says',
    { agentId: 'x', targetLabel: 'Bank login', operations: ['EDIT'], approvalMode: 'none' },
    'x can change Bank login, each time after you approve.',
    "It can't use it, see the value or share it, or touch other items.",
  ],
  [
    'a use alone that goes unasked',
    { agentId: ' x ', operations: ['USE', 'USE'], approvalMode: 'none', maxUses: 0 },
    'x can use this item without seeing the value, without asking you each time.',
    "It can't see the value, edit it or share it, or touch other items.",
  ],
  [
    'everything with one item',
    { operations: ['SHARE', 'EDIT', 'REVEAL', 'USE'] },
    'This agent can use this item without seeing the value, see its value, change it and share it, each time after you approve.',
    "It can't touch other items.",
  ],
  [
    'everything with the whole vault',
    { operations: ['REVEAL', 'USE', 'EDIT', 'SHARE'], wholeVault: true, maxUses: 1.5 },
    'This agent can use this item without seeing the value, see its value, change it and share it, each time after you approve.',
    '',
  ],
  ['nothing', { operations: [] }, "This agent can't do anything yet. Pick at least one permission.", ''],
])('describes %s', (_rule, rule, can, cannot) => {
  expect(describeAccess(rule)).toEqual({ can, cannot })
})
