/*
 * Checks the notice reducer with a table of single steps from one notice to the next.
 */
import { expect, it } from 'vitest'
import { type Notice, type NoticeEvent, shieldNoticeReducer } from './notice.ts'

const action: Notice = { kind: 'action', message: 'Unlock Tavra first.' }
const load: Notice = { kind: 'load', message: "Shield couldn't do that." }

// A row holds the rule, the notice before, the event and the notice after. Readings may replace or
// clear a `load` notice but never an `action` one.
it.each<[string, Notice | null, NoticeEvent, Notice | null]>([
  ['a refusal outlives what is read after it', action, { type: 'loadOk' }, action],
  ['a refusal hides that nothing can be read', action, { type: 'loadFailed', message: load.message }, action],
  ['a refusal goes when the next action succeeds', action, { type: 'actionOk' }, null],
  ['a refusal goes when the owner goes on', action, { type: 'dismiss' }, null],
  ['a refusal takes the place of anything', load, { type: 'actionFailed', message: action.message }, action],
  ['a failed reading is forgotten after the next', load, { type: 'loadOk' }, null],
  [
    'a failure may bring no words',
    null,
    { type: 'loadFailed' },
    { kind: 'load', message: "tavra couldn't reach Shield." },
  ],
])('%s', (_rule, notice, event, next) => {
  // Compares by content, since a failure can make a new object.
  expect(shieldNoticeReducer(notice, event)).toEqual(next)
})
