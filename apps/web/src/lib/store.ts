/** Holds one value and tells its subscribers when that changes. Components read it through `useStore`. */
export function createStore<T>(initial: T) {
  let value = initial
  const listeners = new Set<() => void>()

  return {
    get: () => value,

    set(next: T) {
      if (Object.is(next, value)) return
      value = next
      for (const listener of [...listeners]) listener()
    },

    /** Returns the function that ends the subscription. */
    subscribe(listener: () => void) {
      listeners.add(listener)
      return () => {
        listeners.delete(listener)
      }
    },
  }
}

export type Store<T> = ReturnType<typeof createStore<T>>
export type ReadableStore<T> = Pick<Store<T>, 'get' | 'subscribe'>
