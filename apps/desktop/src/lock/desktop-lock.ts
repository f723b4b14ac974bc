/** Why cloud tickets end. A lock only suspends them. */
export const CLOUD_END_REASONS = ['quit', 'sign_out', 'account_switch', 'stop_all', 'revoke', 'expired'] as const
export type CloudEndReason = (typeof CLOUD_END_REASONS)[number]
