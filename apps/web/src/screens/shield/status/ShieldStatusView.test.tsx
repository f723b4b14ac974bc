/*
 * Renders the status page in a browser and checks which buttons it offers in each state of Shield,
 * in what order, and which one leads. `Status` builds the page around one waiting request unless a
 * test changes that, and the mocks in `calls` record what a click does.
 */
import type { ShieldRequest } from '@orvane-tavra/desktop-bridge'
import { beforeEach, expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { ShieldSnapshot } from '../model/shield-snapshot.ts'
import { aSnapshot, aTicket, at, NOW } from '../test/shield-records.ts'
import { ShieldStatusView } from './ShieldStatusView.tsx'

const request: ShieldRequest = {
  ...{ id: 'request', kind: 'ask', app: 'codex', provider: 'openai', expiresAt: at(271_000) },
  ...{ spentToday: 1, dailyCap: aTicket().dailyCap },
}

const cloud = { apps: [], activity: [] }
const calls = { go: vi.fn(), openRequest: vi.fn(), unlock: vi.fn() }
// The mocks are shared by all tests here. Without this, the second row that expects `openRequest`
// would count the click of the first one too.
beforeEach(() => {
  vi.clearAllMocks()
})

const Status = (changes: Partial<ShieldSnapshot>) => (
  <ShieldStatusView data={aSnapshot({ pending: [request], ...changes })} cloud={cloud} now={NOW} {...calls} />
)
const buttons = page.getByRole('button')
const labels = () => buttons.elements().map(({ textContent }) => textContent)

// The whole list of labels is compared, so a button too many fails as well: the request waits in
// the locked and off rows too, yet `Review request` must not show there.
it.each<[string, ShieldSnapshot['status'], string[], keyof typeof calls]>([
  ['on', aSnapshot().status, ['Review request', 'Connect an AI app', 'See connected apps'], 'openRequest'],
  [
    'on, with AI access off',
    { on: true, accessOn: false },
    ['Review request', 'Go to AI access', 'Connect an AI app', 'See connected apps'],
    'openRequest',
  ],
  ['locked', { on: true, locked: true, accessOn: false }, ['Unlock Tavra'], 'unlock'],
  ['off', { on: false }, ['Turn on Shield'], 'go'],
])('offers what can be done while Shield is %s', async (_state, status, offered, firstDoes) => {
  await render(<Status status={status} />)
  expect(labels()).toEqual(offered)
  await buttons.first().click()
  expect(calls[firstDoes]).toHaveBeenCalledOnce()
})

it('leads the owner to one thing at a time', async () => {
  const leading = () => [...document.querySelectorAll('.button-main')].map(({ textContent }) => textContent)
  // Ended one millisecond before `NOW`, so the only app is one to renew.
  const ended = [aTicket({ expiresAt: at(-1) })]
  const { rerender } = await render(<Status apps={ended} pending={[]} />)
  expect(leading()).toEqual(['See connected apps'])
  await rerender(<Status apps={ended} />)
  expect(leading()).toEqual(['Review request'])
})
