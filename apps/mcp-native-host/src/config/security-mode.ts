/**
 * Refuses every use of the agents' tokens once this computer connects its agents in another way. The mode stands in the
 * owner's own configuration: it keeps these programs away from the tokens, and no other program of the same user.
 */
export function assertLegacyNativeTransportPermitted(config: unknown): void {
  const mode = (config as { nativeSecurityMode?: unknown } | null | undefined)?.nativeSecurityMode
  if (mode === undefined || mode === 'compatibility') return
  throw new Error(
    mode === 'isolated'
      ? 'Native isolation requires an OS-attested broker; legacy bearer transport is disabled'
      : 'Unknown native agent security mode; refusing bearer transport',
  )
}
