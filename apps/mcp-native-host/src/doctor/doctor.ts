/** Tells what is wrong between the AI apps on this computer and the unlocked vault in its browser. */
import { configPathInUse } from '../config/config-file.ts'
import { configuredAgents, configuredClientIds, loadNativeHostConfig } from '../config/load-config.ts'
import { endpointUrl, type NativeHostConfig } from '../config/native-host-config.ts'
import type { SystemUser } from '../system-user.ts'
import { type Check, oneLine } from './check.ts'
import { type ClientFactory, type ClientResult, checkClient, type TransportFactory } from './check-client.ts'
import { checkRegistration } from './check-registration.ts'
import { plainReport } from './plain-report.ts'

export type DoctorResult = DoctorFindings | { ok: false; error: string }

export interface DoctorFindings {
  ok: boolean
  endpoint: string
  agents: { id: string; name: string }[]
  registration: Check
  clients: ClientResult[]
}

export interface DoctorOptions {
  user: SystemUser
  config?: NativeHostConfig
  /** The agents to check. All are when nothing is given. */
  clientIds?: readonly string[]
  clientFactory?: ClientFactory
  transportFactory?: TransportFactory
  registration?: typeof checkRegistration
}

/** Runs the command with its arguments and returns its exit status. */
export async function runDoctorCommand(args: readonly string[], user: SystemUser): Promise<number> {
  const result = await runDoctor({ user })
  process.stdout.write(args.includes('--json') ? `${JSON.stringify(result, null, 2)}\n` : plainReport(result))
  return result.ok ? 0 : 1
}

/** Never fails: what keeps the doctor from looking is a result too. */
export async function runDoctor(options: DoctorOptions): Promise<DoctorResult> {
  try {
    return await examine(options)
  } catch (error) {
    return { ok: false, error: oneLine(error instanceof Error ? error.message : String(error)) }
  }
}

async function examine({
  user,
  config: givenConfig,
  clientIds,
  clientFactory,
  transportFactory,
  registration: checkBrowsers = checkRegistration,
}: DoctorOptions): Promise<DoctorFindings> {
  const config = givenConfig ?? (await loadNativeHostConfig(configPathInUse(user)))
  const clients: ClientResult[] = []
  for (const clientId of clientIds ?? configuredClientIds(config)) {
    clients.push(await checkClient(config, clientId, clientFactory, transportFactory))
  }
  const registration = await checkBrowsers(config, user)
  return {
    ok: registration.ok && clients.every(({ ok }) => ok),
    endpoint: endpointUrl(config.port),
    agents: configuredAgents(config),
    registration,
    clients,
  }
}
