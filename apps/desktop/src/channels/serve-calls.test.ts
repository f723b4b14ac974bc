/*
 * Checks who may call the main process: the top frame of the current vault window, while it shows
 * the app's own page. The listeners are collected in a map instead of being registered with
 * Electron, so `call` can play any sender.
 */
import { expect, it, vi } from 'vitest'
import type { DesktopChannels, DesktopContents, Sender } from '../runtime/desktop-runtime.ts'
import { type CallAnswers, serveCalls } from './serve-calls.ts'
import { serveShieldCalls } from './serve-shield-calls.ts'

type Listener = Parameters<DesktopChannels['handle']>[1]

const aWindow = (url: string) => ({ mainFrame: { url } }) as DesktopContents
/**
 * Hands over the very object in `mainFrame`. The first case below has the same address in another
 * object, and that is refused.
 */
const fromTopOf = (sender: DesktopContents): Sender => ({ sender, senderFrame: sender.mainFrame })

function someChannels() {
  const listeners = new Map<string, Listener>()
  const ipcMain = { handle: (channel: string, listener: Listener) => void listeners.set(channel, listener) }
  // `async` turns a listener's throw into a rejection, so `rejects` works for both.
  const call = async (event: Sender, channel: string, ...args: unknown[]) => listeners.get(channel)!(event, ...args)
  return { ipcMain, listeners, call }
}

const vault = aWindow('tavraapp://app/index.html')
const elsewhere = aWindow('https://elsewhere.example/')

// One condition is broken per row. In the fourth, sender and window agree, and the address alone
// is wrong.
it.each<[string, Sender, DesktopContents | null]>([
  ['another frame of the app', { sender: vault, senderFrame: { url: 'tavraapp://app/index.html' } }, vault],
  ['a frame that has left its page', { sender: vault, senderFrame: null }, vault],
  ['another window', fromTopOf(aWindow('tavraapp://app/index.html')), vault],
  ['the main window on a page of somebody else', fromTopOf(elsewhere), elsewhere],
  ['a window that is gone', fromTopOf(vault), null],
])('refuses %s', async (_who, event, contents) => {
  const { ipcMain, call } = someChannels()
  const answer = vi.fn()
  serveCalls(ipcMain, () => contents, { 'tavra-desktop-set-server': answer } as unknown as CallAnswers)
  await expect(call(event, 'tavra-desktop-set-server', { mode: 'local' })).rejects.toThrow('Refused.')
  expect(answer).not.toHaveBeenCalled()
})

it("answers the vault's own page", async () => {
  const { ipcMain, call } = someChannels()
  const answers = { 'tavra-desktop-keys-setCap': (...args: unknown[]) => args }
  serveCalls(ipcMain, () => vault, answers as unknown as CallAnswers)
  expect(await call(fromTopOf(vault), 'tavra-desktop-keys-setCap', 'id', 7)).toEqual(['id', 7])
})

it("lets the page reach the contract of Shield's host, with two arguments at most", async () => {
  const { ipcMain, listeners, call } = someChannels()
  const contract = { limit: 2, status: vi.fn(() => 'on'), close: vi.fn() }
  serveShieldCalls(ipcMain, () => vault, contract)
  expect(await call(fromTopOf(vault), 'tavra-desktop-shieldgw-status', 1, 2, 3)).toBe('on')
  expect(contract.status.mock.calls).toEqual([[1, 2]])
  await expect(call(fromTopOf(elsewhere), 'tavra-desktop-shieldgw-status')).rejects.toThrow('Refused.')
  // The contract has no `apps`, yet its channel has a listener: without one, `call` would fail
  // with a `TypeError` instead of `Refused.`
  await expect(call(fromTopOf(vault), 'tavra-desktop-shieldgw-apps')).rejects.toThrow('Refused.')
  // Channels don't depend on what this contract offers, which is `status` alone among those called
  // here.
  expect(listeners.size).toBe(23)
  expect(listeners.has('tavra-desktop-shieldgw-close')).toBe(false)
})
