import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { inject } from 'vitest'
import { freePort } from '../../apps/server/test/free-port.ts'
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

  /** Waits for a message to an address, and returns the code in the newest one. */
  async function mailedCode(email: string): Promise<string> {
    const answer = await fetch(`${origin}/api/dev/outbox?email=${encodeURIComponent(email)}`)
    const { message } = (await answer.json()) as { message: { text: string } | null }
    const code = message?.text.match(/\b\d{6}\b/)?.[0]
    return code ?? setTimeout(100).then(() => mailedCode(email))
  }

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
  return { origin, output, mailedCode, written, passTime, stop, kill, restart }
}
