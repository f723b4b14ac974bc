import { RECOVERY_KEY_SYMBOLS } from '@orvane-tavra/web-core'
import { meetsAllRules } from '../pieces/password-rules.ts'

interface RecoveryForm {
  /** Null where the vault has no account. */
  email: string | null
  recoveryKey: string
  password: string
  confirmation: string
}

/** Returns a sentence about the first thing that is missing, or null. The key itself is checked when it is used. */
export function recoveryGuidance({ email, recoveryKey, password, confirmation }: RecoveryForm): string | null {
  if (email === '') return 'Enter your account email.'
  if (recoveryKey.replace(/[\s-]/g, '').length !== RECOVERY_KEY_SYMBOLS) return 'Enter your full recovery key.'
  if (!meetsAllRules(password)) {
    return 'Choose a new password with at least 12 characters, upper and lower case letters, a number and a symbol.'
  }
  if (!confirmation) return 'Type your new password again to confirm it.'
  return null
}
