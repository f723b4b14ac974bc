import { createStore } from '../lib/store.ts'

/** What the browser's Back calls for each open dialog and held page, that of the topmost last. */
export const backHandlers = createStore<readonly (() => void)[]>([])

/** Returns the function to call when the dialog or page has gone. */
export function addBackHandler(goBack: () => void): () => void {
  backHandlers.set([...backHandlers.get(), goBack])
  return () => backHandlers.set(backHandlers.get().filter((other) => other !== goBack))
}
