export const DEVICE_VAULT = 'Vault on this device'

/**
 * Tells password managers whose password the form is about. Without this field they save the nearest text as the
 * username, unencrypted, even if it is a code or a Recovery Key.
 */
export function AccountName({ email }: { email?: string }) {
  return <input hidden readOnly name="username" autoComplete="username" value={email || DEVICE_VAULT} />
}
