import type { Environment } from '@orvane-tavra/server'

/** What the build puts into the page: in dev-token mode the server's one token, otherwise null. */
export function devTokenDefine({ ORVANE_TAVRA_AUTH, ORVANE_TAVRA_API_TOKEN }: Environment) {
  const token = ORVANE_TAVRA_AUTH === 'dev-token' ? ORVANE_TAVRA_API_TOKEN : null
  return { __TAVRA_DEV_TOKEN__: JSON.stringify(token ?? null) }
}
