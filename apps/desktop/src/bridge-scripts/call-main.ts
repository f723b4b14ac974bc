import { ipcRenderer } from 'electron'

const CLASS_NAME = /^\w*Error(?: \[\w+\])?: /

/** Asks the main process. If that refuses, the call fails with its sentence, without what Electron puts before it. */
export async function callMain<Answer>(channel: string, ...args: unknown[]): Promise<Answer> {
  try {
    return await ipcRenderer.invoke(channel, ...args)
  } catch (error) {
    const message = error instanceof Error ? error.message : String(error)
    const prefix = `Error invoking remote method '${channel}': `
    throw new Error(message.startsWith(prefix) ? message.slice(prefix.length).replace(CLASS_NAME, '') : message)
  }
}
