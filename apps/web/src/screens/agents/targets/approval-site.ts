import { type AccessGrant, type Destination, destinationOrigin, isHostName } from '@orvane-tavra/agent-broker'
import { type ItemPayload, textOf } from '@orvane-tavra/web-core'
import type { AgentApprovalView } from '@orvane-tavra/web-core/records'

/**
 * Returns the host that an approval is about, or an empty text when there is none.
 *
 * An agent beside the vault names where the secret will go. For an agent that runs at its provider, the server has the
 * login filled at the one host that the grant names. In any other case a secret goes only to the address that is saved
 * with it.
 */
export function approvalSite(
  { operation, inputSummary }: Pick<AgentApprovalView, 'operation' | 'inputSummary'>,
  grant: Pick<AccessGrant, 'allowedHosts'> | undefined,
  payload: ItemPayload | undefined,
): string {
  const saved = savedSite(payload)
  if (operation !== 'USE') return saved
  const { destination } = inputSummary as { destination?: Destination }
  if (destination) return destination.type === 'origin' ? hostOf(destination.value) : destination.value
  const [host, ...others] = grant?.allowedHosts ?? []
  return others.length === 0 && isHostName(host) ? host : saved
}

/** Returns the host of the address that is saved with a secret, or an empty text. The secret goes nowhere else. */
export const savedSite = (payload: ItemPayload | undefined): string =>
  hostOf(destinationOrigin(textOf(payload?.url) || textOf(payload?.endpoint)))

const hostOf = (origin: string | null) => URL.parse(origin ?? '')?.hostname ?? ''
