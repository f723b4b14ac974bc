import type { Preventable } from '../src/runtime/desktop-runtime.ts'

/** Raises an event that can be prevented. Returns whether nobody did. */
export function preventable(raise: (event: Preventable) => void): boolean {
  let isAllowed = true
  raise({
    preventDefault() {
      isAllowed = false
    },
  })
  return isAllowed
}
