import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { inject } from 'vitest'
import { freePort } from '../../apps/server/test/free-port.ts'
import { mailedCode } from './mailed-code.ts'
import { startProgram } from './program.ts'

export type RunningVault = Awaited<ReturnType<typeof startVault>>

/** Starts a vault with an empty database, as a person's own server runs it. */
export async function startVault(env: Record<string, string> = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'journey-'))
  const port = await freePort()
  const program = await startProgram(join(import.meta.dirname, 'serve.ts'), {
    SITE: inject('site'),
    PORT: String(port),
    ORVANE_TAVRA_DB: join(folder, 'vault.sqlite'),
    // Each device gets an address of its own, since the server limits the sign-ins from one address.
    ORVANE_TAVRA_TRUST_PROXY: '1',
    ...env,
  })
  const origin = `http://localhost:${port}`

  /** Everything that the server wrote: its database, its logs. */
  function written() {
    const files = readdirSync(folder).map((name) => readFileSync(join(folder, name), 'latin1'))
    return [program.output(), ...files].join('\n')
  }

  /** Lets eleven minutes pass on the server. Its sign-ins aren't fresh any more then. */
  const passTime = () => program.program.kill('SIGUSR2')

  async function stop() {
    await program.stop()
    rmSync(folder, { recursive: true })
  }
  const { output, kill, restart } = program
  const codeFor = (email: string) => mailedCode(origin, email)
  return { origin, output, mailedCode: codeFor, written, passTime, stop, kill, restart }
}
