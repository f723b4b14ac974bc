import type { openPages } from '../page/test/pages.ts'
import { aSession } from './a-session.ts'

/** An agent on a page that stands there already. Nothing is loaded or sent by its calls, and so it is quick. */
export function aSessionOnPages({ page, run }: Awaited<ReturnType<typeof openPages>>) {
  const driverFactory = async () => ({
    navigate: async () => true,
    call: run,
    url: () => page.url(),
    settle: async () => true,
    takeBlocked: () => [],
    reveal() {},
    hide() {},
    destroy: async () => {},
  })
  return aSession({}, { allowedHosts: ['127.0.0.1'], itemId: null }, { driverFactory, allowInsecureLoopback: true })
}
