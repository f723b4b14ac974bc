import { createStore } from '../lib/store.ts'

/** What the browser's Back calls for each open dialog and held page, that of the topmost last. */
export const openDialogs = createStore<readonly (() => void)[]>([])

/** Returns the function to call when the dialog has gone. */
export function countDialog(close: () => void): () => void {
  openDialogs.set([...openDialogs.get(), close])
  return () => openDialogs.set(openDialogs.get().filter((other) => other !== close))
}
