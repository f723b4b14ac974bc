/*
 * Mounts the two dialogs in a browser page and reads what they tell the person. Browser events are
 * dispatched by hand on the window, so they pass through the listeners of captureInstallPrompt
 * into installPromptState, which the install dialog follows. That store, the style of the root
 * element and the spy on the user agent would all carry over into the next test, so they are reset
 * after each one.
 */
import { afterEach, beforeAll, expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { ExtensionDialog } from './ExtensionDialog.tsx'
import { InstallAppDialog } from './InstallAppDialog.tsx'
import { captureInstallPrompt, installPromptState } from './install-prompt.ts'

const LISTING_SOON = 'The Chrome Web Store listing is on its way.'
const nothing = () => {}

// Nothing removes these listeners again, so they are added once for all tests. Adding them before
// each test would handle every event several times.
beforeAll(captureInstallPrompt)
afterEach(() => {
  installPromptState.set({ prompt: null, installed: false })
  document.documentElement.removeAttribute('style')
  vi.restoreAllMocks()
})

it.each([
  ['Arc', '', 'Fill and save passwords in Arc with the Orvane Tavra extension.', true],
  ['Firefox', 'Firefox/127.0', 'The Firefox extension is coming later.', false],
])('says whether there is an extension for %s', async (name, userAgent, sentence, isOffered) => {
  vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue(userAgent)
  // Arc is marked by a style variable on the root element, which has to be there before the dialog
  // is drawn.
  if (name === 'Arc') document.documentElement.style.setProperty('--arc-palette-title', 'blue')
  await render(<ExtensionDialog onClose={nothing} />)
  await expect.element(page.getByText(sentence)).toBeVisible()
  // This count doesn't wait, so it relies on the line above having waited until the dialog is
  // drawn.
  expect(page.getByText(LISTING_SOON).elements()).toHaveLength(isOffered ? 1 : 0)
})

it('leads to the store once the extension is listed', async () => {
  await render(<ExtensionDialog onClose={nothing} storeLink="https://store.example/tavra" />)
  const link = page.getByRole('link', { name: 'Open the Chrome Web Store' })
  await expect.element(link).toHaveAttribute('href', 'https://store.example/tavra')
  await expect.element(link).toHaveAttribute('rel', 'noopener noreferrer')
  expect(page.getByText(LISTING_SOON).query()).toBeNull()
})

/** The browser offers to install the app. `ask` stands for showing its question, which may fail. */
function offerToInstall(ask: () => Promise<unknown>, outcome = 'accepted') {
  const prompt = vi.fn(ask)
  // Without cancelable, preventDefault would have no effect and defaultPrevented would stay false.
  const event = new Event('beforeinstallprompt', { cancelable: true })
  window.dispatchEvent(Object.assign(event, { prompt, userChoice: Promise.resolve({ outcome }) }))
  return { prompt, event }
}

const shown = () => Promise.resolve()

// In the broken case the prompt itself rejects, so askToInstall goes to its catch and never reads
// the outcome.
it.each([
  ['accepted', shown, 'accepted', /^Install requested\./],
  ['dismissed', shown, 'dismissed', /^No problem\. You can install Tavra later/],
  ['broken', () => Promise.reject(new Error('not allowed')), '', /^The install prompt could not open\./],
])('uses the offer of the browser once: %s', async (_case, ask, outcome, message) => {
  await render(<InstallAppDialog onClose={nothing} />)
  await expect.element(page.getByText(/^Use the install icon/)).toBeVisible()

  const { prompt, event } = offerToInstall(ask, outcome)
  expect(event.defaultPrevented).toBe(true)
  await page.getByRole('button', { name: 'Install Tavra' }).click()
  await expect.element(page.getByRole('status').getByText(message)).toBeVisible()
  await expect.element(page.getByRole('button', { name: 'Close', exact: true })).toHaveFocus()
  // askToInstall takes the offer out of the store before it asks, so the button is gone whichever
  // way the question ended.
  expect(page.getByRole('button', { name: 'Install Tavra' }).query()).toBeNull()
  expect(prompt).toHaveBeenCalledOnce()
})

it('waits for the answer, and follows when the app is installed', async () => {
  await render(<InstallAppDialog onClose={nothing} />)
  // This promise never settles, which holds the dialog in its waiting state until the appinstalled
  // event below.
  offerToInstall(() => new Promise(nothing))
  await page.getByRole('button', { name: 'Install Tavra' }).click()
  await expect.element(page.getByRole('button', { name: 'Opening install prompt…' })).toBeDisabled()
  window.dispatchEvent(new Event('appinstalled'))
  await expect.element(page.getByText('Orvane Tavra is already running as an installed app.')).toBeVisible()
  expect(page.getByRole('button', { name: 'Opening install prompt…' }).query()).toBeNull()
})
