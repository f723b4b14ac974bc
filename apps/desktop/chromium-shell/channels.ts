/** The channels between pages and the program, as Electron's `ipcMain` has them. */
import { EventEmitter } from 'node:events'
import type { DesktopChannels, Sender } from '../src/runtime/desktop-runtime.ts'
import { createPacking } from './worlds.ts'

type Handler = Parameters<DesktopChannels['handle']>[1]

export type Channels = ReturnType<typeof createChannels>

export function createChannels() {
  const { pack } = createPacking()
  const handlers = new Map<string, Handler>()
  const messages = new EventEmitter()

  const ipcMain: DesktopChannels = {
    handle(channel, listener) {
      if (handlers.has(channel)) throw new Error(`Attempted to register a second handler for '${channel}'`)
      handlers.set(channel, listener)
    },
    on: (channel, listener) => messages.on(channel, listener),
  }

  /** Returns what the page's call gets: an error's text or null, and the packed result. */
  async function invoke(event: Sender, channel: string, args: unknown[]): Promise<[string | null, unknown]> {
    try {
      const handler = handlers.get(channel)
      if (!handler) throw new Error(`No handler registered for '${channel}'`)
      return [null, pack(await handler(event, ...args))]
    } catch (error) {
      return [`Error invoking remote method '${channel}': ${error}`, null]
    }
  }

  function send(event: Sender, channel: string, args: unknown[]) {
    messages.emit(channel, event, ...args)
  }

  return { ipcMain, invoke, send }
}
