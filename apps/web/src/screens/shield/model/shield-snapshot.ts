/**
 * All that the pages about Shield know, read at once and replaced as a whole.
 *
 * While its vault is locked, the desktop app lists no calls. Until it has seen the owner once since it started, it lists no
 * apps and no keys either. Such an empty list says nothing, so it becomes null here: there may be hundreds of calls.
 */
import { isPlainObject } from '@orvane-tavra/agent-broker/field-checks'
import type { CloudTicket, ShieldCall, ShieldRequest, ShieldStatus, ShieldTicket } from '@orvane-tavra/desktop-bridge'
import { isShieldSnapshot } from './is-shield-snapshot.ts'
import type { ShieldGateway } from './shield-gateway.ts'

export interface ShieldSnapshot {
  /** Whether the desktop app has answered, with what these pages can show. */
  readonly available: boolean
  readonly status: ShieldStatus | null
  /** What each connected app may use, also those whose access has ended. Null: not known until the vault is unlocked. */
  readonly apps: readonly ShieldTicket[] | null
  /** The oldest call first. Null: not known until the vault is unlocked. */
  readonly activity: readonly ShieldCall[] | null
  /** The time of the oldest call, where earlier ones have made room for it. */
  readonly activityCutAt?: string | undefined
  readonly pending: readonly ShieldRequest[]
  readonly providerKeys: ProviderKeys | null
  /** By the ids of apps. */
  readonly detected: Readonly<Record<string, 'found' | 'missing'>>
}

/**
 * For each provider the vault's item with the key that Shield uses, or null where none is chosen. Instead of all of it, null
 * says that it isn't known until the vault is unlocked.
 */
export type ProviderKeys = Readonly<Record<string, string | null>>

export const EMPTY_SHIELD_SNAPSHOT: ShieldSnapshot = Object.freeze({
  available: false,
  status: null,
  apps: [],
  activity: [],
  pending: [],
  providerKeys: {},
  detected: {},
})

/** Nothing was read but the status. */
const UNKNOWN = { available: true, apps: null, activity: null, providerKeys: null }

/** Fails when one of the reads is refused. An answer that can't be shown gives the empty snapshot. */
export async function loadShieldSnapshot(gateway: ShieldGateway): Promise<ShieldSnapshot> {
  if (!gateway.available) return EMPTY_SHIELD_SNAPSHOT
  // First by itself: for this, the desktop app opens its records anew if it has to, and it can't list anything without them.
  const status = await gateway.status()
  if (status?.problem) return { ...EMPTY_SHIELD_SNAPSHOT, status, ...UNKNOWN }
  const [apps, activity, pending, providerKeys, detected] = await Promise.all([
    gateway.apps(),
    gateway.activity(),
    gateway.pending(),
    gateway.providerKeys(),
    gateway.detectApps(),
  ])
  const answers = {
    status: status ?? null,
    apps: listOr(apps),
    activity: listOr(activity),
    pending: listOr(pending),
    providerKeys: recordOr(providerKeys),
    detected: recordOr(detected),
  }
  if (!isShieldSnapshot(answers)) return EMPTY_SHIELD_SNAPSHOT
  return { available: true, ...answers, ...unknownWhileLocked(answers) }
}

type Answers = Pick<ShieldSnapshot, 'status'> & {
  [List in 'apps' | 'activity' | 'providerKeys']: NonNullable<ShieldSnapshot[List]>
}

function unknownWhileLocked({ status, apps, providerKeys }: Answers): Partial<ShieldSnapshot> {
  if (!status?.locked) return {}
  const isOwnerKnown = apps.length > 0 || Object.values(providerKeys).some(Boolean)
  return isOwnerKnown ? { activity: null } : { activity: null, apps: null, providerKeys: null }
}

const listOr = <T>(answer: T[]): T[] => (Array.isArray(answer) ? answer : [])
const recordOr = <T extends object>(answer: T): T | Record<string, never> => (isPlainObject(answer) ? answer : {})

/** The tickets of agents elsewhere, and the calls made with them. */
export interface CloudPart {
  readonly apps: readonly CloudTicket[] | null
  readonly activity: readonly ShieldCall[] | null
}

/** The desktop app keeps so many calls, those of agents elsewhere among them. */
const KEPT_CALLS = 1000

/** Parts what belongs to the apps on this computer from what belongs to agents elsewhere. */
export function splitShieldSnapshot({ apps, activity, ...rest }: ShieldSnapshot) {
  const local: ShieldSnapshot = {
    ...rest,
    apps: apps?.filter((ticket) => !isOfCloud(ticket)) ?? null,
    activity: activity?.filter(({ app }) => app !== 'cloud') ?? null,
    activityCutAt: activity && activity.length >= KEPT_CALLS ? activity[0]!.time : undefined,
  }
  const cloud: CloudPart = {
    apps: apps?.filter(isOfCloud) ?? null,
    activity: activity?.filter(({ app }) => app === 'cloud') ?? null,
  }
  return { local, cloud }
}

export const isOfCloud = (ticket: ShieldTicket): ticket is CloudTicket => ticket.kind === 'cloud'
