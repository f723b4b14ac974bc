/** What other browsers lack or refuse, played in Chromium. */
import type { Page } from 'playwright'
import { expect, it } from 'vitest'
import { aVaultAndBrowser } from './support/a-vault-and-browser.ts'
import { addLogin, aNewPerson, signIn } from './support/person.ts'

const EMAIL = 'maya@example.org'
const PASSWORD = 'tidal-Lantern-7741'

const journey = aVaultAndBrowser()

const clipboard = (page: Page) => page.evaluate(() => navigator.clipboard.readText())

it('wipes a copied password where a page may write only at a press, as in Firefox and Safari', async () => {
  const { browser, vault } = journey
  const page = await browser.newDevice()
  // Installed before the page loads, so the page's timers and its Date.now() follow a clock that
  // the test can push forward.
  await page.clock.install()
  await page.addInitScript(() => {
    // Stands for browsers without URL.parse, where a call to it would throw.
    Object.assign(URL, { parse: undefined })
    const write = navigator.clipboard.writeText.bind(navigator.clipboard)
    let pressedAt = 0
    for (const event of ['pointerdown', 'pointerup', 'keydown']) {
      const press = () => {
        pressedAt = Date.now()
      }
      // Listens in the capture phase, so the time is noted before the button's own handler tries
      // to write.
      addEventListener(event, press, true)
    }
    navigator.clipboard.writeText = async (text) => {
      // A wipe 30 seconds after the press is far beyond these 5, so writeText refuses it.
      if (Date.now() - pressedAt > 5000) throw new DOMException('Clipboard write is not allowed.', 'NotAllowedError')
      await write(text)
    }
  })
  await aNewPerson(page, vault, EMAIL)
  await addLogin(page, 'Harbour', PASSWORD)

  const copy = async () => {
    await page.getByRole('button', { name: 'Copy password' }).click()
    await page.getByText('Copied. Clipboard clears in').waitFor()
    expect(await clipboard(page)).toBe(PASSWORD)
    await page.clock.runFor(30_000)
  }
  await copy()
  // The wipe works although writeText is refused by now: the limit above doesn't cover
  // clipboard.write, which can take a ClipboardItem whose text comes later.
  await expect.poll(() => clipboard(page)).toBe('')

  // An older browser takes no text that is still to come.
  await page.evaluate(() => Object.assign(window, { ClipboardItem: undefined }))
  await copy()
  const note = page.getByText('It is cleared at your next press here.')
  await note.waitFor()
  // The time is up, but the password is still there until the person presses something.
  expect(await clipboard(page)).toBe(PASSWORD)
  // A heading does nothing when clicked, so the press alone must bring about the wipe.
  await page.getByRole('heading', { name: 'Harbour' }).click()
  await note.waitFor({ state: 'detached' })
  expect(await clipboard(page)).toBe('')
  expect(browser.complaints).toEqual([])
})

it('blames no password for a browser without WebAssembly', async () => {
  const { browser, vault } = journey
  const page = await browser.newDevice()
  // Runs before the page's own scripts, which therefore find no WebAssembly from the start.
  await page.addInitScript(() => Reflect.deleteProperty(window, 'WebAssembly'))
  await signIn(page, vault, EMAIL)
  await page.getByText('WebAssembly is turned off in this browser').waitFor()
})
