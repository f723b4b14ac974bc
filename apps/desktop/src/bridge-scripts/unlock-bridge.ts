/** Runs in the unlock window before its page does, and offers the page the only two messages that it may send. */
import { UNLOCK_CANCEL_CHANNEL, UNLOCK_COMMAND_CHANNEL, type UnlockBridge } from '@orvane-tavra/desktop-bridge'
import { contextBridge, ipcRenderer } from 'electron'
import { callMain } from './call-main.ts'

const bridge: UnlockBridge = {
  command: (command, input) => callMain(UNLOCK_COMMAND_CHANNEL, command, input),
  cancel: () => ipcRenderer.send(UNLOCK_CANCEL_CHANNEL),
}

contextBridge.exposeInMainWorld('tavraUnlock', bridge)
