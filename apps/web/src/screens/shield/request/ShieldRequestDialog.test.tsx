/*
 * Opens the whole Shield screen in a browser with a request waiting, and presses the dialog's
 * buttons. The gateway's `answer` is a mock, so a test can see which word was sent or make the
 * sending fail. What follows is read from the page: the outcome, the refusal, and the tab that is
 * open after the dialog has gone.
 */
import '@orvane-tavra/tavra-ui/tokens.css'
import '../../../components.css'
import type { ShieldRequest } from '@orvane-tavra/desktop-bridge'
import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { ShieldScreen } from '../shell/ShieldScreen.tsx'
import { aGateway, aSnapshot, aTicket, at, NOW } from '../test/shield-records.ts'

const ask: ShieldRequest = {
  ...{ id: 'request', kind: 'ask', app: 'codex', provider: 'openai', model: 'gpt-5-codex', expiresAt: at(271_000) },
  ...{ spentToday: 5, dailyCap: aTicket().dailyCap },
}
const limit: ShieldRequest = { ...ask, kind: 'limit' }

/**
 * Locators look for their element at each use, so they can be made before anything is drawn.
 */
const dialog = page.getByRole('dialog')
const button = (name: string) => dialog.getByRole('button', { name, exact: true })
const openTab = page.getByRole('tab', { selected: true })

/**
 * Waits until the dialog is visible, so a test can act at once. The answer succeeds unless the
 * test brings a mock of its own.
 */
async function showRequest(request: ShieldRequest, answer = vi.fn(async (): Promise<unknown> => true)) {
  const gateway = aGateway(aSnapshot(), { answer })
  await render(<ShieldScreen gateway={gateway} items={[]} initialRequest={request} now={NOW} />)
  await expect.element(dialog).toBeVisible()
  return answer
}

// The last two columns differ by kind: an ask leads back to Status, a limit to Apps.
it.each([
  [ask, 'Deny', 'deny', 'DENIED', 'Back to Status', 'Status'],
  [ask, 'Allow once', 'once', 'ALLOWED', 'Back to Status', 'Status'],
  [ask, 'Always allow OpenAI for Codex', 'always', 'ALWAYS', 'Back to Status', 'Status'],
  [limit, 'Keep the limit', 'keep', 'KEPT', 'Back to Apps', 'Apps'],
  [limit, 'Raise to $10.00 for today', 'raise', 'RAISED', 'Back to Apps', 'Apps'],
])('sends the answer "$1", and says what it has done', async (request, label, word, tag, back, tab) => {
  const answer = await showRequest(request)
  await button(label).click()
  await expect.element(dialog.getByRole('status')).toMatchTextContent(tag)
  expect(answer).toHaveBeenCalledExactlyOnceWith('request', word)

  await button(back).click()
  await expect.element(dialog).not.toBeInTheDocument()
  await expect.element(openTab).toHaveTextContent(tab)
})

it('keeps the question when an answer is refused, and lets the owner out', async () => {
  const refuse = vi.fn().mockRejectedValue(new Error('There is nothing waiting for an answer.'))
  await page.viewport(390, 480)
  await showRequest(ask, refuse)
  await button('Deny').click()
  await expect.element(dialog.getByRole('alert')).toHaveTextContent('There is nothing waiting for an answer.')
  await expect.element(button('Deny')).toBeEnabled()
  // In a window this small the button could lie out of sight. A ratio of 1 wants the whole of it
  // in view.
  await expect.element(button('Back to Shield')).toBeInViewport({ ratio: 1 })
  await button('Back to Shield').click()
  await expect.element(dialog).not.toBeInTheDocument()
})

it('allows nothing by the second press of a double click, and stays until a button closes it', async () => {
  await showRequest(ask)
  // Looked at as soon as the dialog is up, while the time to look is still running.
  await expect.element(button('Allow once')).toBeDisabled()
  await userEvent.keyboard('{Escape}')
  await expect.element(dialog).toBeVisible()
})

it('leads to the calls that have used up a cap', async () => {
  await showRequest(limit)
  await button('See what Codex spent it on').click()
  await expect.element(openTab).toHaveTextContent('Activity')
})
