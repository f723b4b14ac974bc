/** Whether agents elsewhere may work in a browser on this computer: the environment says so. */
import type { CreateBrowserDriver } from './driver/browser-driver.ts'

type Environment = Record<string, string | undefined>

export function agentBrowserEnabled(env: Environment): boolean {
  return env.TAVRA_AGENT_BROWSER === '1'
}

/** Returns what Shield's host gets. While the browser is off, nothing of it is made. */
export async function browserHostOptions(env: Environment, makeDriverFactory: () => Promise<CreateBrowserDriver>) {
  return agentBrowserEnabled(env) ? { enabled: true as const, driverFactory: await makeDriverFactory() } : {}
}
