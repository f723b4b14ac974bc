/** What an agent reads of keys, tokens and backup codes, on pages that were written without a look at the rules. */
import { afterAll, beforeAll, expect, it } from 'vitest'
import { openPages } from './page/test/pages.ts'
import { aSessionOnPages } from './test/a-session-on-pages.ts'
import { CODE_LISTS } from './test/sites/after-orders.ts'
import { KEYS } from './test/sites/keys.ts'
import { LONG_NUMBERS } from './test/sites/long-numbers.ts'
import type { Page } from './test/sites/sites.ts'

let pages: Awaited<ReturnType<typeof openPages>>
let agent: Awaited<ReturnType<typeof aSessionOnPages>>
beforeAll(async () => {
  pages = await openPages()
  agent = await aSessionOnPages(pages)
})
afterAll(() => pages.close())

const HIDDEN = '[hidden]'
const DENIED = { ok: false, code: 'ACTION_DENIED', class: 'account_security' }

/** Every text in an answer, in one line. */
const textsIn = (answer: unknown): string =>
  typeof answer === 'object' && answer !== null
    ? Object.values(answer).map(textsIn).join(' ')
    : `${answer}`.replace(/\s+/g, ' ')
const bare = (text: string) => text.replace(/\s+/g, '')

async function read({ html, path }: Page) {
  await pages.show(html, path)
  return agent.read()
}

it.each(KEYS)('hides the secrets and nothing else: $name', async ({ secrets, readable, reveals = [], ...page }) => {
  // What isn't there would be hidden from anybody. Some pages cut their secrets by markup.
  const source = page.html + page.html.replace(/<[^>]+>/g, '')
  for (const part of secrets.flatMap((secret) => secret.split(/\s+/))) expect(source).toContain(part)

  const answer = await read(page)
  expect(answer).toMatchObject({ ok: true })
  const whole = textsIn(await pages.call('snapshotInternal', []))
  const texts = textsIn(answer)
  for (const secret of secrets) expect(bare(texts)).not.toContain(bare(secret))
  // Some of it only shows once the owner has asked for it.
  for (const words of readable) if (whole.includes(words)) expect(texts).toContain(words)

  const elements = 'elements' in answer ? answer.elements : []
  for (const { id } of elements.filter(({ label }) => reveals.includes(label))) {
    const pressed = await agent.click(id)
    // She is asked where the words say too little, and reads "[hidden]" there too.
    expect(pressed).toMatchObject({ ok: false, class: expect.stringMatching(/^(?:account_security|unknown)$/) })
  }
})

it.each(LONG_NUMBERS)('hides no number that is no secret: $name', async ({ readable, ...page }) => {
  const texts = textsIn(await read(page))
  for (const words of readable) expect(texts).toContain(words)
  expect(texts).not.toContain(HIDDEN)
})

it.each(CODE_LISTS)('knows a list of backup codes: $name', async ({ areBackupCodes, entries, ...page }) => {
  const answer = await read(page)
  if (areBackupCodes) return expect(answer).toEqual(DENIED)
  for (const entry of entries) expect(textsIn(answer)).toContain(entry)
})
