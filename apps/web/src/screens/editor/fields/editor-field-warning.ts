import { checkExpiry, luhnValid } from '@orvane-tavra/web-core'

/** Returns a sentence about an odd value, or null. The item can be saved all the same. */
export function editorFieldWarning(type: string, key: string, value: string, now?: Date): string | null {
  if (type !== 'card' || !value) return null
  if (key === 'number' && !luhnValid(value)) {
    return "This doesn't look like a valid card number. Check the digits."
  }
  if (key !== 'expiry') return null
  const { valid, expired } = checkExpiry(value, now)
  if (!valid) return 'Use MM/YY.'
  return expired ? 'This card has expired.' : null
}
