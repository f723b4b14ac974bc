/** The e-mail of the last sign-in. It outlives the tab and fills in the sign-in screen. */
import { readStored, writeStored } from './browser-storage.ts'

const KEY = 'orvane-tavra.lastEmail'

export const readLastEmail = () => readStored('local', KEY) ?? ''
export const rememberLastEmail = (email: string) => writeStored('local', KEY, email)
export const forgetLastEmail = () => writeStored('local', KEY, null)
