import type { Environment } from '@orvane-tavra/server'

/** What the build replaces: in dev-token mode the page shows the server's one token, otherwise none is built in. */
export function devTokenDefine({ ORVANE_TAVRA_AUTH, ORVANE_TAVRA_API_TOKEN }: Environment) {
  const token = ORVANE_TAVRA_AUTH === 'dev-token' ? ORVANE_TAVRA_API_TOKEN : null
  return { __TAVRA_DEV_TOKEN__: JSON.stringify(token ?? null) }
}
