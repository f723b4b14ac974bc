import { type AccessGrant, type Destination, destinationOrigin, isHostName } from '@orvane-tavra/agent-broker'
import { type ItemPayload, textOf } from '@orvane-tavra/web-core'
import type { AgentApprovalView } from '@orvane-tavra/web-core/records'

/** Returns the host of the address that is saved with a secret, or an empty text. The secret goes nowhere else. */
export const savedSite = (payload: ItemPayload | undefined): string => hostOf(savedOrigin(payload))

/**
 * Returns the site where an agent wants to use a secret, if that isn't the saved one, and an empty text otherwise.
 *
 * An agent beside the vault names any site it likes. An agent that runs at its provider can only mean the one host that
 * its grant names.
 */
export function otherSite(
  { operation, inputSummary }: Pick<AgentApprovalView, 'operation' | 'inputSummary'>,
  grant: Pick<AccessGrant, 'allowedHosts'> | undefined,
  payload: ItemPayload | undefined,
): string {
  if (operation !== 'USE' || !payload) return ''
  const { destination } = inputSummary as { destination?: Destination }
  const wanted = destination?.value ?? onlyHost(grant)
  const saved = savedSite(payload)
  if (wanted === saved || wanted === savedOrigin(payload)) return ''
  // The host alone would seem to be the right one where only the port or the scheme differs.
  const host = hostOf(wanted)
  return host === saved ? wanted : host || wanted
}

function onlyHost(grant: Pick<AccessGrant, 'allowedHosts'> | undefined): string {
  const [host, ...others] = grant?.allowedHosts ?? []
  return others.length === 0 && isHostName(host) ? host : ''
}

const savedOrigin = (payload: ItemPayload | undefined) =>
  destinationOrigin(textOf(payload?.url) || textOf(payload?.endpoint))

const hostOf = (origin: string | null) => URL.parse(origin ?? '')?.hostname ?? ''
