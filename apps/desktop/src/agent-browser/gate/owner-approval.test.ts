/*
 * Plays the owner's yes, no and silence, and checks which later calls count as the same question.
 * Most tests click an element, let her answer, and click again, because the agent hears her answer
 * only by repeating its call. A no is matched in two ways: by what would be sent, and by the
 * question as she has read it. Both last for the session, so each test begins with a fresh one.
 */
import { expect, it, vi } from 'vitest'
import { NO_FORM, type PlayedElement } from '../test/a-played-browser.ts'
import { aSession } from '../test/a-session.ts'
import { posting, SHOP } from '../test/played-forms.ts'

const asked = expect.objectContaining({ code: 'NEEDS_OWNER', reason: 'approval' })
const declined = expect.objectContaining({ code: 'ACTION_DENIED', reason: 'owner_declined' })

async function onPage(elements: Record<string, PlayedElement>) {
  const session = await aSession({ '/': { elements }, '/next': {}, '/cancel': {} })
  await session.open('/')
  // Opening a page hands out no element ids, so it has to be read before anything can be clicked.
  await session.read()
  return session
}

function sending(label: string, body: string): PlayedElement {
  const { submit, press } = posting('/messages', body, '/next')
  return { label, form: NO_FORM, formActionFull: submit.url, submit, press }
}

it('asks nobody again for what she has declined, and goes on with another message', async () => {
  const { click, open, read, owner, ownerSays, window } = await onPage({
    e1: sending('Send', 'text=Hi&csrf=1'),
    e2: sending('Next', 'text=Hi&csrf=2'),
    e3: sending('Send', 'text=Hello'),
  })
  await click('e1')
  await ownerSays('declined')
  // The second element has another label and another csrf value, but sends the same text to the
  // same address, so her no covers it too.
  for (const id of ['e1', 'e1', 'e2']) expect(await click(id)).toEqual(declined)
  expect(owner.list()).toEqual([])
  expect([await open('/'), await read()]).toMatchObject([{ ok: true }, { ok: true }])
  expect(await click('e3')).toEqual(asked)
  await ownerSays('approved')
  expect(await click('e3')).toMatchObject({ ok: true })
  expect(window.sent).toContain(`POST ${SHOP}/messages`)
})

it('takes back what the agent has asked about the same in another way', async () => {
  const link = { tag: 'a', label: 'Cancel order', hrefFull: `${SHOP}/cancel` }
  const { click, open, owner, ownerSays } = await onPage({ e1: link })
  // The click and the address stand as two open questions. One no empties the list, since
  // dropDeclined cancels the other, whose added query doesn't make it another deed.
  expect([await click('e1'), await open('/cancel?from=mail')]).toEqual([asked, asked])
  await ownerSays('declined')
  expect(owner.list()).toEqual([])
  expect([await click('e1'), await open('/cancel?from=mail')]).toEqual([declined, declined])
})

it('takes another payment of the same sum to the same person for the one that she has declined', async () => {
  const money = { amount: '12.00', currency: '$', recipient: 'Sam' }
  const pay = { ...sending('Pay now', 'note=a'), money }
  const { click, ownerSays } = await onPage({ e1: pay })
  await click('e1')
  await ownerSays('declined')
  // The element is changed in place, so e1 now sends note=b. For pay_buy, asReadByOwner digests
  // the details shown to her and not the capture, so the new note changes nothing, while 10.00 in
  // place of 12.00 makes a new question.
  Object.assign(pay, sending('Pay now', 'note=b'))
  expect(await click('e1')).toEqual(declined)
  pay.money = { ...money, amount: '10.00' }
  expect(await click('e1')).toEqual(asked)
})

it('asks again when she hasn’t answered in time', async () => {
  const { click } = await onPage({ e1: sending('Send', 'text=Hi') })
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  try {
    await click('e1')
    // Ten minutes pass without an answer. The async form also lets promise callbacks run, so the
    // approval is marked expired before the next click.
    await vi.advanceTimersByTimeAsync(600_000)
  } finally {
    vi.useRealTimers()
  }
  // The first click fetches the expiry and deletes the approval, and the second asks anew, as an
  // expired question isn't kept among the declined ones.
  expect([await click('e1'), await click('e1')]).toEqual([
    expect.objectContaining({ reason: 'approval_expired' }),
    asked,
  ])
})
