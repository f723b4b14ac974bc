/** Why a call ended as it did. The record of calls takes no other reason, and never a provider's own words. */
export const AUDIT_REASONS = Object.freeze([
  'flow_policy_denied',
  'spend_settled',
  'spend_unsettled',
  'spend_cap_reached',
  'spend_unpriced',
  'spend_needs_output_limit',
  'lifetime_limit_reached',
  'cloud_overrun',
  'stop_epoch_moved',
] as const)
export type AuditReason = (typeof AUDIT_REASONS)[number]

/** How and where a call was answered, in the provider's words. The account's own settings may choose what costs more. */
export interface AnswerTerms {
  service_tier?: string
  speed?: string
  inference_geo?: string
}

/** What is learned of one call while it runs. */
export interface GatewayCallUsage {
  model: string | null
  tokens: number | null
  /** In US dollars as the provider has reported them; in nano-dollars once a dollar cap has been charged. */
  cost: number | null
  /** What OpenRouter's own provider has charged, in US dollars. */
  upstreamInferenceCost?: number
  terms?: AnswerTerms
  reason?: AuditReason
}

/** One entry for the record of calls. Only calls with a cloud ticket have a `ticketId`. */
export interface AuditEntry extends Pick<GatewayCallUsage, 'model' | 'tokens' | 'cost' | 'reason'> {
  ownerId: string
  app: string
  /** The app's connection. */
  id: string
  ticketId?: string
  provider: string
  /** What the app was answered. */
  status: number
  time: string
}
