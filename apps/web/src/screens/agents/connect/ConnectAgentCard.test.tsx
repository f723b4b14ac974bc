/*
 * Tests the connection card in a browser: its steps, copying, and which address it offers on the
 * web and in the desktop window. The clipboard is replaced by a mock, and the desktop bridge is a
 * global that single cases set. Both are put back after each test, so that no case sees the bridge
 * or the clipboard of another.
 */
import type { DesktopBridge, ServerChoice } from '@orvane-tavra/desktop-bridge'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { agentCalls } from '../test/agent-records.ts'
import { ConnectAgentCard } from './ConnectAgentCard.tsx'

const calls = agentCalls()

const copyText = vi.fn<(text: string) => Promise<void>>()
// The reset also drops one-time results that a test queued but didn't use. After it, copying
// succeeds by default.
beforeEach(() => {
  copyText.mockReset().mockResolvedValue()
  vi.spyOn(navigator.clipboard, 'writeText').mockImplementation(copyText)
})
afterEach(() => {
  vi.restoreAllMocks()
  globalThis.orvaneTavraDesktop = undefined
})

/**
 * Each step has a level 3 heading, so this list gives the steps in the order drawn.
 */
const titles = () =>
  page
    .getByRole('heading', { level: 3 })
    .elements()
    .map(({ textContent }) => textContent)
/**
 * Finds the button by its label, which stays the same while its text changes between "Copy" and
 * "Copied".
 */
const copyButton = (name: string) => page.getByRole('button', { name: `Copy ${name} MCP URL` })

it('leads from the agent to its connection, and copies the address', async () => {
  await render(<ConnectAgentCard calls={calls} />)
  expect(titles()).toEqual(['Pick your agent', 'Paste this URL in ChatGPT', 'Sign in and connect'])
  expect(page.getByRole('radio').elements()).toHaveLength(5)
  await copyButton('ChatGPT').click()
  await expect.element(copyButton('ChatGPT')).toHaveTextContent('Copied')
  await expect.element(page.getByRole('status')).toHaveTextContent('ChatGPT connection command copied.')
  expect(copyText).toHaveBeenCalledExactlyOnceWith(`${location.origin}/mcp`)

  // Picking another agent must clear "Copied", though the address is the same for both.
  await page.getByRole('radio', { name: 'Gemini' }).click()
  await expect.element(copyButton('Gemini')).toHaveTextContent('Copy')
  expect(titles()).toEqual(['Pick your agent', 'Paste this URL in Gemini', 'Sign in and connect'])

  await copyButton('Gemini').click()
  await expect.element(copyButton('Gemini')).toHaveTextContent('Copied')
  // Nothing is clicked in between: the button goes back by itself, and the assertion retries until
  // it does.
  await expect.element(copyButton('Gemini')).toHaveTextContent('Copy')
})

it('doesn’t say that a text was copied when the browser refused, or for another agent', async () => {
  await render(<ConnectAgentCard calls={calls} />)
  copyText.mockRejectedValueOnce(new Error('refused'))
  await copyButton('ChatGPT').click()
  // Holds the second copy open until another agent is picked. Its late success must then not be
  // reported for Cursor.
  const late = Promise.withResolvers<void>()
  copyText.mockReturnValueOnce(late.promise)
  await copyButton('ChatGPT').click()
  await page.getByRole('radio', { name: 'Cursor' }).click()
  late.resolve()
  await late.promise
  await expect.element(copyButton('Cursor')).toHaveTextContent('Copy')
  await expect.element(page.getByRole('status')).toBeEmptyDOMElement()
})

it('tells only the steps of the one agent that it is about', async () => {
  await render(<ConnectAgentCard calls={calls} preset="chatgpt-orvane-tavra" />)
  await expect.element(page.getByRole('heading', { level: 2 })).toHaveTextContent('Connect ChatGPT first')
  expect(titles()).toEqual(['Paste this URL in ChatGPT', 'Sign in and connect'])
})

// The Shield callback is given on purpose: even with it, this preset isn't among the choices, and
// the card stays empty.
it('shows nothing for an agent that can’t connect yet', async () => {
  const { container } = await render(
    <ConnectAgentCard calls={calls} preset="claude-orvane-tavra" onOpenShield={() => {}} />,
  )
  expect(container).toBeEmptyDOMElement()
})

// Each row has a name, the server choice and the address expected, where null means that no card
// is drawn. In the first row the path is replaced, not extended: `/vault` becomes `/mcp`.
it.each<[string, () => Promise<ServerChoice>, string | null]>([
  ['another server', async () => ({ mode: 'remote', url: 'https://team.example/vault' }), 'https://team.example/mcp'],
  ['a server without HTTPS', async () => ({ mode: 'remote', url: 'http://team.example' }), null],
  ['this computer only', async () => ({ mode: 'local' }), null],
  ['a server that can’t be read', async () => Promise.reject(new Error('gone')), null],
])('offers in the desktop window what agents can reach with %s', async (_about, choose, address) => {
  const getServerChoice = vi.fn(async () => ({ choice: await choose(), configured: true }))
  globalThis.orvaneTavraDesktop = { getServerChoice } as Partial<DesktopBridge> as DesktopBridge
  // Undefined means that the server names no address of its own, so the one from the desktop
  // choice is used.
  const inDesktop = agentCalls({ readMcpAddress: async () => undefined })
  const { container } = await render(<ConnectAgentCard calls={inDesktop} />)
  // The card is also empty before the choice is read. Without this wait, the rows with null could
  // pass too early.
  await expect.poll(() => getServerChoice).toHaveBeenCalledOnce()
  if (address) await expect.element(page.getByText(address)).toBeVisible()
  else expect(container).toBeEmptyDOMElement()
})

// Null differs from undefined here: the card stays and explains the refusal, but has no URL to
// copy.
it('gives no address where the server lets no AI app in', async () => {
  await render(<ConnectAgentCard calls={agentCalls({ readMcpAddress: async () => null })} />)
  await expect.element(page.getByRole('heading', { name: 'ChatGPT can’t reach your vault yet' })).toBeVisible()
  expect(copyButton('ChatGPT').query()).toBeNull()
})
