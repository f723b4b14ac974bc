/** What the security panel says about a login. */
import { type ItemPayload, listOf, textOf } from '@orvane-tavra/web-core'
import { shortTimeAgo } from '../../../lib/item-texts.ts'

/**
 * Issues may already be listed while `isPending` is true.
 */
export interface PasswordState {
  issues: readonly string[]
  /** The check for weak passwords hasn't finished. */
  isPending: boolean
}

interface SecurityRow {
  /**
   * Must differ between the rows of one result: the panel uses it as the React key, and to
   * recognise the row that leads to the code's setup.
   */
  subject: 'password' | 'recovery' | 'one-time code' | 'breaches'
  state: 'good' | 'warn' | 'idle'
  title: string
  detail: string
}

/**
 * An issue without an entry here is shown under its own id instead of being dropped.
 */
export const healthIssueLabels = new Map([
  ['weak', 'Weak password'],
  ['reused', 'Reused password'],
  ['short', 'Short password'],
  ['insecure_url', 'Website uses http'],
])

/**
 * The order is the order on screen. There are four rows, or three while the password row is held
 * back.
 */
export function securityRows(
  payload: ItemPayload,
  password: PasswordState,
  isRecoveryKeyConfirmed = true,
): SecurityRow[] {
  const hasCode = textOf(payload.totpSecret) !== ''
  return [
    ...passwordRow(payload, password),
    {
      subject: 'recovery',
      state: isRecoveryKeyConfirmed ? 'good' : 'warn',
      title: isRecoveryKeyConfirmed ? 'Recovery key set up' : 'No confirmed recovery key',
      detail: isRecoveryKeyConfirmed ? 'Confirmed when this vault was created' : 'Create another one and save it',
    },
    {
      subject: 'one-time code',
      state: hasCode ? 'good' : 'warn',
      title: 'Two-factor authentication',
      detail: hasCode ? 'Enabled (TOTP)' : 'Not set up for this login',
    },
    { subject: 'breaches', state: 'idle', title: 'Breach check', detail: 'Not run yet. Open Security to check.' },
  ]
}

/** Returns no row while a password may still turn out to be weak. */
function passwordRow(payload: ItemPayload, { issues, isPending }: PasswordState): SecurityRow[] {
  const subject = 'password'
  if (textOf(payload.password)) {
    // A known issue doesn't wait for the rest of the check, but praise does: no issues yet isn't
    // the same as none.
    if (isPending && issues.length === 0) return []
    // The date of the secret itself goes first, because `updatedAt` also moves when something else
    // changes: a password set an hour ago on an item pinned just now still reads "Last changed 1h
    // ago".
    const age = shortTimeAgo(payload.secretChangedAt || payload.createdAt || payload.updatedAt)
    const detail = age ? `Last changed ${age}` : 'Checked on this device'
    const names = issues.map((issue) => healthIssueLabels.get(issue) ?? issue)
    return [
      names.length > 0
        ? { subject, state: 'warn', title: names.join(' · '), detail }
        : { subject, state: 'good', title: 'Strong password', detail },
    ]
  }
  const passkeys = listOf(payload.passkeys)
  if (passkeys.length > 0) {
    // Counts all passkeys but names only the first one's site. `Object()` keeps an entry that is
    // null from throwing.
    const detail = `${passkeys.length} for ${textOf(Object(passkeys[0]).rpId)}`
    return [{ subject, state: 'good', title: 'Passkey saved', detail }]
  }
  // Neither this row nor the passkey row waits for the check, as there is no password to judge.
  return [{ subject, state: 'warn', title: 'No password saved', detail: 'Add one, or use a passkey' }]
}
