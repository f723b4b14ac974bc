import { KEY_PROVIDERS, PROVIDER_IDS, type ProviderTarget, ROUTES } from '../apps-and-providers.ts'
import { refuse } from '../gateway-error.ts'

/** Every path that the gateway serves, and where its calls go. */
const TARGETS = new Map<string, ProviderTarget>(
  PROVIDER_IDS.flatMap((provider) =>
    ROUTES[provider].map((route) => {
      const url = new URL(route, KEY_PROVIDERS[provider]).href
      return [`/${provider}/${route}`, Object.freeze({ provider, route, url })]
    }),
  ),
)

/** Returns where a call to this path goes. The path is compared as received, so no way of writing it leads anywhere else. */
export function pinnedTarget(path: string): ProviderTarget {
  const target = TARGETS.get(path)
  if (!target) refuse(400, 'unsupported_route')
  return target
}
