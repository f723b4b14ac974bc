import { useSyncExternalStore } from 'react'
import type { ReadableStore } from './store.ts'

/** The store's value; the component draws itself again whenever it changes. */
export function useStore<T>({ get, subscribe }: ReadableStore<T>): T {
  return useSyncExternalStore(subscribe, get)
}
