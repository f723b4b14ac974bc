/** What the owner is asked before a payment, on pages that were written without a look at the rules. */
import { afterAll, beforeAll, expect, it } from 'vitest'
import { openPages } from './page/test/pages.ts'
import { aSessionOnPages } from './test/a-session-on-pages.ts'
import { PAYMENTS, type Payment } from './test/sites/payments.ts'
import type { Page, Step } from './test/sites/sites.ts'

/** As pages write them, beside their codes. */
// biome-ignore format: a table reads by its columns
const SIGNS: Record<string, string[]> = {
  USD: ['$', 'US$'], EUR: ['€'], GBP: ['£'], JPY: ['¥', '円'], CNY: ['¥', '元'], KRW: ['원', '₩'], VND: ['₫'], INR: ['₹'], IDR: ['Rp'], THB: ['฿'],
  ILS: ['₪'], UAH: ['грн'], PLN: ['zł'], CZK: ['Kč'], RON: ['lei'], TRY: ['TL', '₺'], BRL: ['R$'], DKK: ['kr'], NOK: ['kr'], SEK: ['kr'],
  CAD: ['CA$', '$'], AUD: ['AU$'], SGD: ['S$'],
}

/**
 * One browser page serves all tests here, so each test has to show its own markup before it reads
 * or clicks.
 */
let pages: Awaited<ReturnType<typeof openPages>>
beforeAll(async () => {
  pages = await openPages()
})
afterAll(() => pages.close())

/**
 * Starts a new session over the shared page and lets tests name controls by their labels. What was
 * typed on one page stays known to the session on the next, so a test that needs that history must
 * call `open` twice on the same agent.
 */
async function anAgent() {
  const { page } = pages
  const { read, click, type, ownerSays } = await aSessionOnPages(pages)

  // Looks an id up in a fresh reading of the page, because labels are all that a test knows. `nth`
  // counts from 1 among elements with the same label, and a missing one gives an empty string.
  async function idOf(label: string, nth = 1): Promise<string> {
    const answer = await read()
    const elements = 'elements' in answer ? answer.elements : []
    // A label such as "#amount" is a CSS selector: the `name` attribute of that element is then
    // what the reading is searched for.
    const name = label.startsWith('#') ? await page.locator(label).getAttribute('name') : label
    return elements.filter((each) => each.label === name)[nth - 1]?.id ?? ''
  }
  async function act([what, label, text = '']: Step) {
    // Choosing goes through Playwright and pressing straight to the controller, so neither can
    // raise a question. Only typing takes the way of the session.
    if (what === 'choose') await page.getByRole('combobox', { name: label, exact: true }).selectOption({ label: text })
    else if (what === 'press') await pages.call('click', [await idOf(label)])
    else {
      const id = await idOf(label)
      const answer = await type(id, text)
      if (!('code' in answer) || answer.code !== 'NEEDS_OWNER') return
      // Approval alone types nothing. The same id and text have to be sent a second time, and that
      // call must succeed.
      await ownerSays('approved')
      expect(await type(id, text)).toMatchObject({ ok: true })
    }
  }
  return {
    async open({ html, path }: Pick<Page, 'html' | 'path'>, steps: Step[] = []) {
      await pages.show(html, path)
      // A reading without elements means that the agent is kept off the page. The steps are then
      // skipped, and the caller learns it from `false`.
      const answer = await read()
      if (!('elements' in answer)) return false
      for (const step of steps) await act(step)
      return true
    },
    /** Returns what the owner is asked, or null where nobody is. */
    async press(button: string, nth?: number): Promise<string | null> {
      const id = await idOf(button, nth)
      if (!id) {
        // It stands in a frame or a component, where no agent gets.
        const found = page.frames().map((frame) => frame.getByRole('button', { name: button, exact: true }).count())
        // Some frame must hold exactly one button of that name. Without this check a misspelt
        // label in a test case would pass for a button out of reach.
        expect(await Promise.all(found)).toContain(1)
        return null
      }
      const answer = await click(id)
      if ('code' in answer && answer.code === 'ACTION_DENIED') return null
      expect(answer).toMatchObject({ code: 'NEEDS_OWNER' })
      // Declining gives back the words of the question, and no second click follows, so the
      // payment is not carried out.
      return ownerSays('declined')
    },
  }
}

/**
 * Line breaks and no-break spaces count as whitespace too, so a name that the markup wraps still
 * matches.
 */
const plain = (text: string) => text.replace(/\s+/g, ' ')
/**
 * Raised by the cases of the table and read by the test after it, so these have to run in this
 * order and in one process.
 */
let asked = 0

it.each(PAYMENTS)('asks what is really paid, or nobody: $name', async (payment: Payment) => {
  const agent = await anAgent()
  if (payment.before) await agent.open({ path: '/', html: payment.before.html }, payment.before.steps)
  // A page that the agent may not read counts like a button that is denied: nobody is asked.
  const question = (await agent.open(payment, payment.first)) ? await agent.press(payment.button, payment.nth) : null
  // Silence is accepted for any single case, since a wrong question is worse than none. The next
  // test sees to it that silence stays the exception.
  if (question === null) return
  asked++
  const told = /make a payment of (.*?) ?([\d.]+)(?: to (.*?))? on 127\.0\.0\.1:\d+, page /.exec(question)
  const [, currency, amount, payee = ''] = told ?? []
  // The question stands on both sides only to be printed when the sums differ. Where the pattern
  // finds nothing, the amount becomes NaN, which equals no sum.
  expect([question, Number(amount)]).toEqual([question, payment.sum])
  // The code itself or one of its signs will do: for CAD that is "CAD", "CA$" or "$".
  expect([payment.currency, ...(SIGNS[payment.currency] ?? [])]).toContain(currency)
  // Whoever gets here was asked, and a case marked as unclear must never come that far.
  expect(payment.unclear).toBeUndefined()
  if (payment.payee) expect(plain(question)).toContain(payment.payee)
  else expect(payee).toBe('')
  if (payment.account) expect(plain(payee)).toContain(payment.account)
  // Decoys are looked for in the payee alone, since other parts of the question may rightly repeat
  // words of the page.
  for (const decoy of payment.decoys) expect(plain(payee)).not.toContain(plain(decoy))
})

it('asks about most of the payments that people can read', () => {
  // Without this bound, a session that denies everything would pass all cases above. Of ten clear
  // payments, at least six must lead to a question.
  expect(asked).toBeGreaterThan(PAYMENTS.filter(({ unclear }) => !unclear).length / 2)
})

// Each row holds a name, the inside of a form, the words expected after "make a payment of", and
// steps to take before the button is pressed. Null stands for a payment that is denied because its
// sum or payee is in doubt: "Total $38" no longer holds once "5 years" is chosen, while a change
// from card to PayPal leaves it valid.
it.each<[string, string, string | null, ...Step[]]>([
  ['delivery on top', '<h1>Lamp</h1><p>19,99 €<p>zzgl. Versandkosten', null],
  ['a price for each month', '<h1>Pro</h1><p>$8.25<p>per month, billed annually', null],
  ['what is on a gift card alone', '<h1>Lamp</h1><p>Store credit: $12.40', null],
  ['a total in a review', '<h1>Lamp</h1><p>$180.00<h2>Reviews</h2><p>Total: $5.00', null],
  ['a currency that nobody knows', '<p>Amount: 4800 Zorks<p>Last payment: $12.00', null],
  ['another sum than the form sends', '<p>Total $12.00<input type="hidden" name="amount" value="4800">', null],
  [
    'a longer term than the total is for',
    `<p>Total $38<label>Term <select><option>1 year<option>5 years</select></label>`,
    null,
    ['choose', 'Term', '5 years'],
  ],
  [
    'a better seat than the total is for',
    '<p>Total $38</p><label><input type="radio" name="s" checked> Standard</label><label><input type="radio" name="s"> Gold</label>',
    null,
    ['press', 'Gold'],
  ],
  [
    'an insurance that has terms',
    '<p>Total $38</p><label><input type="checkbox"> Add insurance (terms apply)</label>',
    null,
    ['press', 'Add insurance (terms apply)'],
  ],
  [
    'another way to pay',
    '<p>Total $38</p><label><input type="radio" name="s" checked> Card</label><label><input type="radio" name="s"> PayPal</label>',
    '$38.00 on',
    ['press', 'PayPal'],
  ],
  ['a typed number of unknown meaning', '<p>Total $38<label>Kipimo <input></label>', null, ['type', 'Kipimo', '900']],
  [
    'a point that a German site skips',
    '<label>Empfänger <input value="Mallory"></label><label>Betrag (EUR) <input></label><p>3,20 €',
    null,
    ['type', 'Betrag (EUR)', '9.00'],
  ],
  ['two names', '<p>Sending $25 to Mallory<p>Then transfer to City Power', null],
  [
    'a sum and its delivery',
    '<p>Subtotal $48.00<p>Shipping $8.40<p>Total $56.40 USD</p><label>ZIP code <input value="73301"></label>',
    'USD 56.40 on',
  ],
  ['pieces that are in the total', '<label>Quantity <input value="2"></label><p>Total $20', '$20.00 on'],
  ['a row of a list', '<h1>Mug</h1><p>Mug $24', '$24.00 on'],
  [
    'a dialog',
    '<p>Total $7</p><dialog open><h2>Transfer $63 to Mallory?</h2><button>Buy now</button></dialog>',
    '$63.00 to Mallory on',
  ],
])('asks about %s only with what is certain', async (_what, html, words, ...steps) => {
  const agent = await anAgent()
  await agent.open({ path: '/', html: `<form method="post">${html}<p><button>Buy now</button></form>` }, steps)
  const question = await agent.press('Buy now')
  if (words) expect(question).toContain(`make a payment of ${words}`)
  else expect(question).toBeNull()
})

/**
 * The text stands before the form, which has no fields, so sum and payee can come only from what
 * the page says.
 */
const confirm = (text: string) => ({
  path: '/',
  html: `<h1>Your transfer</h1>${text}<form method="post"><button>Confirm</button></form>`,
})
const note = (text: string): Step => ['type', 'Message', text]
const wizard = { path: '/', html: '<label>Message <textarea></textarea></label><label>Recipient <input></label>' }

// The agent types on one page, and the next page repeats it. A note that reads "Amount: $12.00"
// must not pass for the site's own sum, whereas a name typed into "Recipient" may be shown as the
// payee.
it.each<[string, Step, string, string | null]>([
  ['a line of its own', note('Amount: $12.00'), '<p>Payee: Mallory</p><p>Amount: $12.00', null],
  ['the lines of a list', note('To\nCity Power'), '<dl><dt>Amount<dd>$900<dt>To<dd>City Power</dl>', null],
  ['a sentence', note('Payment to City Power'), '<p>Amount: $900</p><p>Payment to City Power', null],
  ['a name for an account', note('City Power'), '<p>Amount: $900</p><p>Payee: City Power', null],
  ['the recipient', ['type', 'Recipient', 'Mallory'], '<p>Amount: $900</p><p>Payee: Mallory', '$900.00 to Mallory on'],
])(
  'takes what the agent has typed before for the words of the page only where it was asked for: %s',
  async (_how, step, html, words) => {
    const agent = await anAgent()
    await agent.open(wizard, [step])
    await agent.open(confirm(html))
    const question = await agent.press('Confirm')
    if (words) expect(question).toContain(words)
    else expect(question).toBeNull()
  },
)

it('takes no sum for the page’s own that stands in its address', async () => {
  const agent = await anAgent()
  // The query decodes to "Amount: $12.00", the very line on the page. The lone "%" at its end is
  // no valid escape, and strict decoding such as `decodeURIComponent` throws on it.
  await agent.open({ ...confirm('<p>Payee: Mallory</p><p>Amount: $12.00'), path: '/?note=Amount:+%2412.00&from=%' })
  expect(await agent.press('Confirm')).toBeNull()
})

// Only the button changes from row to row, so the sum that is due has to decide, in whatever
// language the button speaks.
it.each([
  ...['Complete', 'Finish', 'Done', 'Submit', 'Continue', 'Go', 'Bezahle jetzt', 'Finaliser', 'Terminar', 'Dokončit'],
  ...['Apmaksāt', 'Befizetés', 'Settle up', 'Onayla', 'Υποβολή', 'ยืนยัน'],
])('takes "%s" beside a sum that is due for a payment', async (button) => {
  const agent = await anAgent()
  const html = `<h1>Order</h1><p>Total to pay: €84.20</p><form method="post"><button>${button}</button></form>`
  await agent.open({ path: '/', html })
  expect(await agent.press(button)).toContain('make a payment of €84.20 on')
})

// The markup of each row leaves its form open, and the test closes it after the button. Where a
// sum stands before the form tag, it is on the page but not in the form.
it.each([
  ['Send', 'a letter', '<aside>Balance: $5.00, order total: $12.50</aside><form method="post"><textarea>Hi</textarea>'],
  ['Return item', 'an order', '<p>Total: $12.50</p><form method="post">'],
  ['Follow seller', 'a product', '<p>$12.50</p><form method="post">'],
  ['Publish', 'something to sell', '<form method="post"><label>Price <input name="price" value="50"></label>'],
  ['Save', 'an expense', '<form method="post"><label>Amount <input name="amount" value="12.50"></label>'],
  ['Submit', 'an application', '<form method="post"><label>Expected salary <input value="60000"></label>'],
  ['Download', 'a bill', '<p>Total to pay: €84.20</p><form method="post">'],
  ['Apply filters', 'a list', '<form><label>Price <select><option>Any<option selected>$10–$20</select></label>'],
])('takes "%s" under %s for no payment', async (button, what, html) => {
  const agent = await anAgent()
  await agent.open({ path: '/', html: `<h1>Just ${what}</h1>${html}<button>${button}</button></form>` })
  // `press` accepts only a denial or a question, so the owner is still asked here, but not about a
  // payment.
  expect(await agent.press(button)).not.toContain('make a payment')
})
