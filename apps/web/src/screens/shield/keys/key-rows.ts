/** What the owner reads about the key of each AI provider. */
import type { ShieldTicket } from '@orvane-tavra/desktop-bridge'
import type { DecryptedItem } from '@orvane-tavra/web-core'
import { isOfCloud, type ShieldSnapshot } from '../model/shield-snapshot.ts'
import { joinNames } from '../pieces/amounts.ts'
import { SHIELD_PROVIDERS, type ShieldProvider, shieldAppName } from '../pieces/apps-and-providers.ts'
import type { Tone } from '../pieces/ShieldTag.tsx'
import { ticketState } from '../pieces/ticket-state.ts'
import { assignedVaultKeys, type ShieldVaultKey, vaultKeysByProvider } from '../pieces/vault-keys.ts'

export interface KeyRow extends Pick<ShieldProvider, 'id' | 'name'> {
  /** The key that Shield uses. */
  key: ShieldVaultKey | undefined
  /**
   * 'ok' with a key in use, 'neutral' where the vault holds one for this provider that isn't
   * assigned, 'danger' where it holds none.
   */
  tone: Tone
  /**
   * One sentence about the apps here, then one for each cloud ticket that counts, joined by '. '
   * and without a full stop at the end.
   */
  usedBy: string
  /** Said where there is no key. */
  missing: string
}

interface KeyRowsOptions extends Pick<ShieldSnapshot, 'available' | 'providerKeys'> {
  items: readonly DecryptedItem[]
  /** With the tickets of agents elsewhere. */
  tickets: readonly ShieldTicket[]
  /**
   * Passed in and not read from the clock, so that one moment decides for all tickets which have
   * expired.
   */
  now: number
}

/**
 * Sorts the tickets once, then goes through the providers by name and matches each one's key with
 * the tickets. toSorted works on a copy, so the shared provider list keeps its order.
 */
export function keyRows({ items, tickets, now, ...data }: KeyRowsOptions): KeyRow[] {
  const assigned = assignedVaultKeys(items, data)
  const held = vaultKeysByProvider(items)
  const live = tickets.filter((ticket) => !['revoked', 'expired'].includes(ticketState(ticket, { now })))
  // Taken from all tickets and not from the live ones: an ended ticket is what turns "yet" into
  // "now" below.
  const ofApps = tickets.filter((ticket) => !isOfCloud(ticket))
  const [cloud, local] = [live.filter(isOfCloud), live.filter((ticket) => !isOfCloud(ticket))]

  return SHIELD_PROVIDERS.toSorted((a, b) => a.name.localeCompare(b.name)).map(({ id, name }) => {
    // Undefined when the vault has no item for the assigned id, even if an id is assigned.
    const [key] = assigned[id]
    // A provider without a rule counts as 'never', while 'ask' counts as allowed.
    const isAllowed = ({ rules }: ShieldTicket) => (rules[id] ?? 'never') !== 'never'
    // Without the check for undefined, a ticket with no item for this provider would match a
    // missing key and count as its user.
    const hasKey = ({ items }: ShieldTicket) => key !== undefined && items?.[id] === key.id
    const allowed = local.filter(isAllowed)
    const users = allowed.filter(hasKey)
    // Stricter than for apps here: the rule must be 'allowed' and the ticket must carry an item
    // for this provider. With 'former' in the ticket and 'new' assigned, the ids differ, so the
    // sentence speaks of the previous key.
    const elsewhere = cloud
      .filter(({ relay, rules, items }) => relay !== 'ended' && rules[id] === 'allowed' && items?.[id])
      .map(({ label, items }) => usedElsewhere(label, name, items?.[id] === key?.id))
    // A lock ends the access of every app, and a renewal gives the same key back.
    const unused = ofApps.filter(isAllowed).some(hasKey) ? 'Not used by any app now' : 'Not used by any app yet'
    // Live users win. If there are none, the history of the apps here picks the wording, whatever
    // cloud tickets do.
    const usedBy = users.length > 0 ? `Used by ${appNames(users)}` : unused
    return {
      id,
      name,
      key,
      tone: key ? 'ok' : held[id].length > 0 ? 'neutral' : 'danger',
      usedBy: [usedBy, ...elsewhere].join('. '),
      missing: allowed.length > 0 ? `No key yet. ${callsFail(allowed, name)}` : 'No key yet.',
    }
  })
}

const appNames = (tickets: readonly ShieldTicket[]) => joinNames(tickets.map(({ app }) => shieldAppName(app)))

/** An agent elsewhere keeps the key that its ticket was issued with. */
function usedElsewhere(label: string | undefined, provider: string, isCurrent: boolean) {
  // The comparison is by the item's id, so a provider with no key at all now also gets the
  // "previous key" wording.
  const uses = isCurrent ? 'uses it' : `still uses your previous ${provider} key until it ends or is revoked`
  return `Cloud ticket '${label || 'Untitled'}' ${uses}`
}

/**
 * Callers pass at least one ticket, or the sentence would have no subject. One gives "OpenCode
 * is", two give "OpenCode and Codex are".
 */
const callsFail = (allowed: readonly ShieldTicket[], provider: string) =>
  `${appNames(allowed)} ${allowed.length === 1 ? 'is' : 'are'} allowed to use ${provider}, but those calls fail until you add one.`
