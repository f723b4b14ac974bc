/**
 * The window in which the owner signs in to the vault of the main process, which AI apps use.
 *
 * Its page reaches only the two channels here, and learns only a status. What is typed there goes on to `dispatch`; nothing
 * of it is kept.
 */
import {
  UNLOCK_CANCEL_CHANNEL,
  UNLOCK_COMMAND_CHANNEL,
  type UnlockCommand,
  type UnlockStatus,
} from '@orvane-tavra/desktop-bridge'
import type { DesktopRuntime, DesktopWindow, ParentWindow, Sender, WindowOptions } from '../runtime/desktop-runtime.ts'
import { unlockPage } from './unlock-page.ts'

interface UnlockPromptOptions extends Pick<DesktopRuntime, 'BrowserWindow' | 'ipcMain'> {
  /** The main window. The prompt stands on it while it can be seen. */
  parent(): ParentWindow | null | undefined
  /** Signs in. */
  dispatch(event: Sender, command: UnlockCommand, input: unknown): Promise<{ status: string }>
  /** The file with the script that offers the page its bridge. */
  bridgeScript: string
  timeoutMs?: number
}

interface Prompt {
  window: DesktopWindow
  timer: NodeJS.Timeout
  finished: PromiseWithResolvers<void>
}

export function createUnlockPrompt(options: UnlockPromptOptions) {
  const { BrowserWindow, ipcMain, parent, dispatch, bridgeScript, timeoutMs = 180_000 } = options
  if (!BrowserWindow || !ipcMain || !dispatch || !bridgeScript) throw new Error('Trusted window dependencies required')
  let current: Prompt | null = null
  let isServing = false

  /** Opens the window, or shows the one that is open, and completes when it closes for any reason. */
  async function prompt(): Promise<void> {
    if (current) focus(current.window)
    else current = open()
    await current.finished.promise
  }

  function open(): Prompt {
    serveOnce()
    const page = Buffer.from(unlockPage().html).toString('base64')
    const window = new BrowserWindow(windowOptions(parent(), bridgeScript))
    window.removeMenu()
    keepOnItsPage(window)

    // Each of these may come late, when the next prompt is open already. So they name the one they mean.
    const timer = setTimeout(() => finish(opened), timeoutMs).unref()
    const opened: Prompt = { window, timer, finished: Promise.withResolvers() }
    window.on('closed', () => finish(opened))
    window.on('ready-to-show', () => window.show())
    window.loadURL(`data:text/html;base64,${page}`).catch(() => finish(opened))
    return opened
  }

  function finish(prompt: Prompt) {
    if (prompt !== current) return
    current = null
    clearTimeout(prompt.timer)
    try {
      if (!prompt.window.isDestroyed()) prompt.window.close()
    } catch {
      // Whoever waits goes on all the same.
    }
    prompt.finished.resolve()
  }

  function isTrustedSender({ sender, senderFrame }: Sender): boolean {
    if (!current || current.window.isDestroyed()) return false
    const { webContents } = current.window
    return sender === webContents && senderFrame !== null && senderFrame === webContents.mainFrame
  }

  function serveOnce() {
    if (isServing) return
    isServing = true
    ipcMain.handle(UNLOCK_COMMAND_CHANNEL, async (event, command, input) => {
      const prompt = current
      if (!prompt || !isTrustedSender(event) || !isCommand(command)) throw new Error('Refused.')
      const status = await statusAfter(event, command, input)
      // The page gets its answer before the window closes.
      if (status === 'unlocked') setImmediate(() => finish(prompt))
      return { status }
    })
    ipcMain.on(UNLOCK_CANCEL_CHANNEL, (event) => {
      if (isTrustedSender(event)) cancel()
    })
  }

  async function statusAfter(event: Sender, command: UnlockCommand, input: unknown): Promise<UnlockStatus> {
    try {
      const { status } = await dispatch(event, command, input)
      return status === 'unlocked' || status === 'second_factor_required' ? status : 'failed'
    } catch {
      throw new Error('Unavailable.')
    }
  }

  function cancel() {
    if (current) finish(current)
  }

  return Object.freeze({
    prompt,
    isTrustedSender,
    cancel,
    get open() {
      return current !== null
    },
  })
}

const isCommand = (value: unknown): value is UnlockCommand => value === 'signIn' || value === 'completeSecondFactor'

function windowOptions(parent: ParentWindow | null | undefined, bridgeScript: string): WindowOptions {
  const canStandOnParent = parent && !parent.isDestroyed() && parent.isVisible()
  return {
    width: 440,
    height: 470,
    resizable: false,
    minimizable: false,
    maximizable: false,
    title: 'Unlock Orvane Tavra',
    ...(canStandOnParent && { parent, modal: true }),
    autoHideMenuBar: true,
    show: false,
    backgroundColor: '#F6F6F9',
    webPreferences: {
      preload: bridgeScript,
      sandbox: true,
      contextIsolation: true,
      nodeIntegration: false,
      webviewTag: false,
      webSecurity: true,
      devTools: false,
    },
  }
}

function keepOnItsPage({ webContents }: DesktopWindow) {
  webContents.setWindowOpenHandler(() => ({ action: 'deny' }))
  webContents.on('will-navigate', (event) => event.preventDefault())
  webContents.on('will-attach-webview', (event) => event.preventDefault())
}

function focus(window: DesktopWindow) {
  try {
    window.focus()
  } catch {
    // It is closing.
  }
}
