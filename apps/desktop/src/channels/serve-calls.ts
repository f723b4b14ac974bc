/**
 * Who may call the main process, and what it answers.
 *
 * Only the vault's own page may: the top frame of the main window, while it shows a page of the app. Any other frame could
 * point the vault at another server, or lock it.
 */
import type { DesktopCalls } from '@orvane-tavra/desktop-bridge'
import { isAppNavigation } from '../app-scheme/app-url.ts'
import type { DesktopChannels, DesktopContents, Sender } from '../runtime/desktop-runtime.ts'

/** An answer for every channel. The page decides what the arguments are, so each answer has to check its own. */
export type CallAnswers = {
  [Channel in keyof DesktopCalls]: (...args: unknown[]) => Answer<ReturnType<DesktopCalls[Channel]>>
}
type Answer<Value> = Value | Promise<Value>

/** The main window's page, or null while there is none. */
type VaultPage = () => DesktopContents | null

export function serveCalls(ipcMain: Pick<DesktopChannels, 'handle'>, vaultPage: VaultPage, answers: CallAnswers): void {
  for (const [channel, answer] of Object.entries(answers)) serveCall(ipcMain, vaultPage, channel, answer)
}

export function serveCall(
  ipcMain: Pick<DesktopChannels, 'handle'>,
  vaultPage: VaultPage,
  channel: string,
  answer: (...args: unknown[]) => unknown,
): void {
  ipcMain.handle(channel, (event, ...args) => {
    if (!isFromVaultPage(event, vaultPage())) throw new Error('Refused.')
    return answer(...args)
  })
}

export function isFromVaultPage({ sender, senderFrame }: Sender, contents: DesktopContents | null): boolean {
  if (!contents || sender !== contents || !senderFrame) return false
  return senderFrame === contents.mainFrame && isAppNavigation(senderFrame.url)
}
