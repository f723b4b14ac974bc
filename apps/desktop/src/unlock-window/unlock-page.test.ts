/*
 * Runs the unlock page in a real Chromium and checks what its owner sees and what it asks of the
 * main process. One browser serves all tests, while each opens a page of its own through
 * `openPage` and closes it at the end. That helper hands back two arrays that go on filling while
 * the page runs: the calls it made, and what it logged or threw. Answers come asynchronously, so
 * the tests poll for what follows a call before they compare anything at once.
 */
import type { UnlockBridge } from '@orvane-tavra/desktop-bridge'
import { type Browser, chromium, type Page } from 'playwright'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { findChromium } from '../../../../scripts/chromium.js'
import { unlockPage } from './unlock-page.ts'

const FAILED = "That didn't work. Check your details and try again."
/** What a system's title bar and borders may leave of the window. */
const SMALLEST = { width: 424, height: 431 }

let browser: Browser
beforeAll(async () => {
  browser = await chromium.launch({ executablePath: findChromium() })
})
afterAll(() => browser.close())

/** The window's page, with a main process that gives these answers, one after the other. */
async function openPage(answers: (string | Error)[] = [], colorScheme: 'light' | 'dark' = 'light') {
  const page = await browser.newPage({ viewport: SMALLEST, colorScheme })
  const asked: unknown[] = []
  const complaints: string[] = []
  // Any message counts, even a warning. A script, style or font that the policy blocks is logged
  // by the browser, so it would show up here.
  page.on('console', (message) => complaints.push(message.text()))
  page.on('pageerror', (error) => complaints.push(String(error)))
  await page.exposeFunction('command', async (command: string, input: unknown) => {
    asked.push([command, input])
    // Each call takes the next answer. An error rejects the page's call, and once the list is
    // empty the status is undefined.
    const answer = answers.shift()
    if (answer instanceof Error) throw answer
    return { status: answer }
  })
  await page.exposeFunction('cancel', () => asked.push('cancel'))
  // Init scripts run before those of the page, so the bridge is in place when its own script
  // starts.
  await page.addInitScript(() => {
    const { command, cancel } = globalThis as unknown as UnlockBridge
    Object.assign(globalThis, { tavraUnlock: { command, cancel } })
  })
  // Base64 keeps characters such as # and % in the page from being read as parts of the address.
  await page.goto(`data:text/html;base64,${Buffer.from(unlockPage().html).toString('base64')}`)
  return { page, asked, complaints }
}

async function signIn(page: Page) {
  // The spaces at both ends belong to the password and must arrive unchanged, whereas those around
  // a code are cut off.
  await page.getByLabel('Master password').fill(' correct horse ')
  await page.keyboard.press('Enter')
}

async function enterCode(page: Page, code: string) {
  await page.getByLabel('Two-step code').fill(code)
  await page.getByRole('button', { name: 'Continue' }).click()
}

it('leads through both steps, and back to the first once a code was wrong', async () => {
  const refused = new Error('Unavailable.')
  // One answer for each call, in order: sign-in refused, sign-in accepted, '123.456' refused, '000
  // 000' refused, sign-in accepted, code accepted. Both codes meet the same error, so the page has
  // to tell from the text alone whether to stay at the second step.
  const answers = [refused, 'second_factor_required', refused, refused, 'second_factor_required', 'unlocked']
  const { page, asked, complaints } = await openPage(answers)
  const email = page.getByLabel('Email')
  const password = page.getByLabel('Master password')
  const code = page.getByLabel('Two-step code')
  const alert = page.getByRole('alert')
  const credentials = ['signIn', { email: 'maya@example.org', password: ' correct horse ' }]

  await expect.poll(() => email.evaluate((field) => field === document.activeElement)).toBe(true)
  await email.fill('maya@example.org')
  await signIn(page)
  await expect.poll(() => alert.textContent()).toBe(FAILED)
  // Only the password is emptied. The later sign-ins fill in nothing else, so their credentials
  // are right only if the email stays.
  expect(await password.inputValue()).toBe('')
  expect(await email.inputValue()).toBe('maya@example.org')

  await signIn(page)
  await expect.poll(() => code.evaluate((field) => field === document.activeElement)).toBe(true)
  expect(await alert.textContent()).toBe('')
  expect(await email.isVisible()).toBe(false)

  // This can't be a code, so nobody has tried it and the sign-in goes on.
  await enterCode(page, '123.456')
  await expect.poll(() => alert.textContent()).toBe(FAILED)
  expect(await code.inputValue()).toBe('')

  await enterCode(page, '000 000')
  await expect.poll(() => password.isVisible()).toBe(true)
  expect(await alert.textContent()).toBe(FAILED)
  expect(await code.isVisible()).toBe(false)

  await signIn(page)
  // Filling waits for the field to be editable, so the change to the second step needs no poll.
  // The outer spaces go, the inner one stays: '123 456' is sent.
  await enterCode(page, ' 123 456 ')
  await expect.poll(() => asked).toHaveLength(6)
  expect(asked).toEqual([
    credentials,
    credentials,
    ['completeSecondFactor', { code: '123.456' }],
    ['completeSecondFactor', { code: '000 000' }],
    credentials,
    ['completeSecondFactor', { code: '123 456' }],
  ])
  // Three answers were errors. Had the page left one uncaught, it would be listed here.
  expect(complaints).toEqual([])
  await page.close()
})

it.each(['light', 'dark'] as const)('shows all of itself in a small window, in a %s system', async (theme) => {
  // The sign-in fails first so that the message takes up its room when the page is measured.
  const { page, complaints } = await openPage(['failed'], theme)
  await page.getByLabel('Email').fill('maya@example.org')
  await signIn(page)
  await expect.poll(() => page.getByRole('alert').textContent()).toBe(FAILED)
  const seen = await page.evaluate(async () => {
    await document.fonts.ready
    // These sizes are never smaller than the viewport, so they equal it exactly when nothing
    // sticks out.
    const { scrollHeight, scrollWidth } = document.documentElement
    const fonts = [...document.fonts].map(({ status }) => status)
    const marks = [...document.querySelectorAll('svg')].map((mark) => mark.checkVisibility())
    return { size: { width: scrollWidth, height: scrollHeight }, fonts, marks }
  })
  expect(seen).toEqual({ size: SMALLEST, fonts: ['loaded'], marks: [theme === 'light', theme === 'dark'] })
  expect(complaints).toEqual([])
  await page.close()
})

it('can fetch nothing', async () => {
  const { page } = await openPage()
  // A data address needs no network, so only the policy can make this fail. Both outcomes become
  // text because a response can't be handed out of the page.
  expect(await page.evaluate(() => fetch('data:,hello').then(String, String))).toContain('Failed to fetch')
  expect(await page.locator('meta[http-equiv]').getAttribute('content')).toBe(unlockPage().policy)
  await page.close()
})

it('closes by the button of either step', async () => {
  const { page, asked } = await openPage(['second_factor_required'])
  await page.getByRole('button', { name: 'Cancel' }).click()
  await page.getByLabel('Email').fill('maya@example.org')
  await signIn(page)
  await page.getByLabel('Two-step code').waitFor()
  await page.getByRole('button', { name: 'Cancel' }).click()
  // Cancelling merely tells the main process and leaves the page as it is, which is why one page
  // can go through both buttons.
  await expect.poll(() => asked).toEqual(['cancel', expect.anything(), 'cancel'])
  await page.close()
})
