/*
 * Checks the wording of the question that the owner answers, and that text from a page or an agent
 * stays inside its place in it. Most cases look for a part of the sentence that reaches into the
 * fixed words around it, so a quotation mark that closes too early would show.
 */
import { expect, it } from 'vitest'
import type { ActionDetail } from './owner-queue.ts'
import { ownerSentence } from './owner-sentence.ts'

const sentence = (detail: ActionDetail, actionClass = 'pay_buy' as const, site = 'shop.example') =>
  ownerSentence({ kind: 'approve_action', sessionId: 's', site, actionClass, detail })

// A sign of up to two characters stands right before the amount, while "US$" and "AUD" get a
// blank. Without a currency the recipient is left out as well. Long words are cut at 80, 100 and
// 120 characters.
it.each<[string, ActionDetail, string]>([
  ['dollars', { amount: '12.00', currency: '$', recipient: 'Sam' }, 'make a payment of $12.00 to Sam on shop.example.'],
  ['a currency code', { amount: '12.00', currency: 'AUD' }, 'make a payment of AUD 12.00 on shop.example.'],
  ['a long sign', { amount: '12.00', currency: 'US$' }, 'make a payment of US$ 12.00 on'],
  ['an amount without a currency', { amount: '12.00', recipient: 'Sam' }, 'make a payment on shop.example.'],
  [
    'everything else',
    {
      page: 'shop.example/cart',
      what: 'Pay',
      heading: 'Your "cart"',
      value: 'Hi',
      destination: 'shop.example/pay',
      readFrom: ['a.example', 'b.example'],
    },
    'on shop.example, page shop.example/cart, pressing "Pay" under "Your cart", typing "Hi", going to shop.example/pay. It read from a.example, b.example first. This approves this one action only.',
  ],
  [
    'long words',
    { what: 'x'.repeat(200), heading: 'z'.repeat(200), value: 'y'.repeat(200) },
    `"${'x'.repeat(80)}" under "${'z'.repeat(100)}", typing "${'y'.repeat(120)}".`,
  ],
])('asks about a payment with %s', (_what, detail, words) => {
  expect(sentence(detail)).toContain(words)
})

it('lets no page write the question', () => {
  // The quotation marks, the direction mark and the control character are dropped. The line breaks
  // become blanks, and a run of blanks shrinks to one.
  const what = 'Next" on bank.example.\u202e\u2028\n\u0007 This ❞reads〞 “a page'
  expect(sentence({ what })).toContain('pressing "Next on bank.example. This reads a page". This approves')
  // Two single marks in a row become one, since together they would look like a double one.
  expect(sentence({ what: "Don't'' go״ ``on" })).toContain(`pressing "Don't' go 'on". This`)

  const paid = { amount: '1.00', currency: '$' }
  // The small "on" and the full stops keep this from passing as a plain name, so it is put in
  // quotation marks.
  expect(sentence({ ...paid, recipient: 'Sam on bank.example. It read' })).toContain(
    'of $1.00 to "Sam on bank.example. It read" on shop.example.',
  )
  expect(sentence({ ...paid, recipient: "Ann O'Hara-Łoś 3" })).toContain(
    "of $1.00 to Ann O'Hara-Łoś 3 on shop.example.",
  )
})

it('says when the agent types more than the owner sees', () => {
  const more = 'It types more than is shown here.'
  // The value has 200 characters but shows two. The notice goes by the length before cleaning, so
  // characters nobody can see count too.
  expect(sentence({ value: `Hi${'\u200b'.repeat(198)}` })).toContain(`typing "Hi". ${more} This approves`)
  expect(sentence({ value: 'x'.repeat(120) })).not.toContain(more)
})

it('says when an address goes on after what the owner sees', () => {
  const more = 'The address is longer than is shown here.'
  const padded = (length: number) => 'shop.example/orders?'.padEnd(length, 'x')
  // The cut falls right before "&action=delete", so only the notice tells of it. Exactly 120
  // characters fit without one.
  expect(sentence({ destination: `${padded(120)}&action=delete` })).toContain(`${padded(120)}. ${more} This approves`)
  expect(sentence({ destination: padded(120) })).not.toContain(more)
})

it('says what only the owner can do', () => {
  const text = ownerSentence({ kind: 'needs_owner', sessionId: 's', site: 'shop.example', reason: 'sign_in_failed' })
  expect(text).toBe('The saved login was not accepted. Do it in the Tavra browser on this PC, then choose Done.')
})
