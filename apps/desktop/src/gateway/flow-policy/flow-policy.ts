/**
 * Whether data may leave along a route.
 *
 * Everybody who has a say lists the labels that they permit: each source of the data, the owner, and the agent's passport.
 * The data may go only where every hop has a label that all of them permit. Whatever is unclear is refused.
 */

export interface FlowSnapshot {
  /** What each source of the data permits. */
  sources: readonly (readonly string[])[]
  ownerAllowed: readonly string[]
  passportAllowed: readonly string[]
  route: {
    /** Whether the hops are known to be the whole route. */
    verifiedComplete: boolean
    hops: readonly string[]
  }
  /** Whether the permissions still hold. */
  current: boolean
  /** Only false says that the data is known to hold no secret. */
  knownSecretHit: boolean
}

export interface FlowDecision {
  allow: boolean
  reason:
    | 'invalid_snapshot'
    | 'stale_or_revoked'
    | 'secret_or_unclassified'
    | 'unknown_labels'
    | 'unknown_route'
    | 'destination_denied'
    | 'all_hops_permitted'
}

const LABEL = /^[A-Za-z0-9][\w.:-]{0,127}$/
const MAX_ENTRIES = 4096
const MAX_DEPTH = 8

/** Decides about a snapshot that `buildFrozenFlowSnapshot` has made. */
export function decideFlowPolicy(snapshot: FlowSnapshot): FlowDecision {
  if (typeof snapshot !== 'object' || snapshot === null || Array.isArray(snapshot)) return deny('invalid_snapshot')
  const { sources, ownerAllowed, passportAllowed, route, current, knownSecretHit } = snapshot
  if (current !== true) return deny('stale_or_revoked')
  if (knownSecretHit !== false) return deny('secret_or_unclassified')

  const areLabelsKnown =
    isListOf(sources, isLabelList) && sources.length > 0 && isLabelList(ownerAllowed) && isLabelList(passportAllowed)
  if (!areLabelsKnown) return deny('unknown_labels')
  const isRouteKnown = route?.verifiedComplete === true && isLabelList(route.hops) && route.hops.length > 0
  if (!isRouteKnown) return deny('unknown_route')

  const permitted = [ownerAllowed, passportAllowed, ...sources].map((labels) => new Set(labels))
  const areHopsPermitted = route.hops.every((hop) => permitted.every((labels) => labels.has(hop)))
  return areHopsPermitted ? { allow: true, reason: 'all_hops_permitted' } : deny('destination_denied')
}

function deny(reason: FlowDecision['reason']): FlowDecision {
  return { allow: false, reason }
}

const isLabelList = (value: unknown) => isListOf(value, (label) => typeof label === 'string' && LABEL.test(label))

/** Also looks at the holes of a list, which `every` alone would leave out. */
function isListOf(value: unknown, isEntry: (entry: unknown) => boolean): boolean {
  return Array.isArray(value) && value.length <= MAX_ENTRIES && Array.from(value).every(isEntry)
}

/** Copies plain data, so that nothing that the caller still holds can change what is decided about. */
export function buildFrozenFlowSnapshot<Data>(data: Data): Data {
  return frozenCopy(data, 0) as Data
}

function frozenCopy(value: unknown, depth: number): unknown {
  if (depth > MAX_DEPTH) throw invalidSnapshot()
  if (value === null || ['string', 'boolean', 'number', 'undefined'].includes(typeof value)) return value
  if (typeof value !== 'object') throw invalidSnapshot()

  const copyOf = (key: string | number) => {
    // An accessor could give another answer the next time.
    const property = Reflect.getOwnPropertyDescriptor(value, key)
    if (!property || !('value' in property)) throw invalidSnapshot()
    return frozenCopy(property.value, depth + 1)
  }

  if (Array.isArray(value)) {
    if (value.length > MAX_ENTRIES) throw invalidSnapshot()
    return Object.freeze(Array.from({ length: value.length }, (_, index) => copyOf(index)))
  }
  const prototype = Object.getPrototypeOf(value)
  if (prototype !== Object.prototype && prototype !== null) throw invalidSnapshot()
  const copy: Record<string, unknown> = Object.create(null)
  for (const key of Reflect.ownKeys(value)) {
    if (typeof key !== 'string') throw invalidSnapshot()
    copy[key] = copyOf(key)
  }
  return Object.freeze(copy)
}

function invalidSnapshot(): TypeError {
  return new TypeError('invalid flow snapshot')
}
