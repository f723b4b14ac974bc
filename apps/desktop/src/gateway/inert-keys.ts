const PROVIDERS = ['openai', 'openrouter', 'anthropic'] as const
const MOST_PER_DAY = 100_000

/**
 * The older calls about provider keys, for a page that still makes them. There is no vault behind them, so no app is ever
 * connected and none belongs to the caller. Only `lock` has an effect, once the desktop's lock stands in its place.
 */
export function createInertKeys() {
  return {
    providers: () => PROVIDERS,
    apps: () => [],
    connect(): never {
      throw new Error('Main-process vault integration is not available yet.')
    },
    revoke(): never {
      throw new Error('app_not_owned')
    },
    setCap(_id: unknown, cap: unknown): never {
      throw new Error(isCap(cap) ? 'app_not_owned' : 'invalid_cap')
    },
    activity: () => [],
    auditStatus: () => ({ mode: 'memory', state: 'volatile', pending: 0 }),
    lock() {},
  }
}

/** So many requests a day, or an object that says whether it counts requests or cents. */
function isCap(cap: unknown): boolean {
  if (typeof cap !== 'object' || cap === null) return isAmount(cap)
  const { kind, cents, limit } = cap as Record<string, unknown>
  const isComplete = (kind === 'usd' && isAmount(cents)) || (kind === 'requests' && isAmount(limit))
  return isComplete && Object.keys(cap).length === 2
}

const isAmount = (value: unknown) => Number.isInteger(value) && Number(value) >= 1 && Number(value) <= MOST_PER_DAY
