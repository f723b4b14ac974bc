import { createStore } from '../lib/store.ts'

/** What closes each open dialog, that of the topmost last. */
export const openDialogs = createStore<readonly (() => void)[]>([])

/** Returns the function to call when the dialog has gone. */
export function countDialog(close: () => void): () => void {
  openDialogs.set([...openDialogs.get(), close])
  return () => openDialogs.set(openDialogs.get().filter((other) => other !== close))
}
