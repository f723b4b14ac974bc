/** Runs in the unlock window before its page does, and offers the page the only two messages that it may send. */
import { contextBridge, ipcRenderer } from 'electron'
import { callMain } from './call-main.ts'

contextBridge.exposeInMainWorld('tavraUnlock', {
  command: (command: unknown, input: unknown) => callMain('tavra-desktop-unlock-command', command, input),
  cancel: () => ipcRenderer.send('tavra-desktop-unlock-cancel'),
})
