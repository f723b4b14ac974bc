export const DEVICE_VAULT = 'Vault on this device'

/**
 * Tells password managers whose password the form is about. Without it they take the nearest text for the name and
 * store that in clear, be it a code or a Recovery Key.
 */
export function AccountName({ email }: { email?: string }) {
  return <input hidden readOnly name="username" autoComplete="username" value={email || DEVICE_VAULT} />
}
