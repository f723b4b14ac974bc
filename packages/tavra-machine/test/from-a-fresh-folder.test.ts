/** What an owner and a machine do by the guide: with the built command, the guide's own scripts and the whole server. */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { parseEnv } from 'node:util'
import { createInitialVault } from '@orvane-tavra/web-core'
import { AccountClient, apiForSession } from '@orvane-tavra/web-core/accounts'
import { build } from 'vite'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { startAccountServer } from '../../../apps/server/test/account-server.ts'

const PACKAGE = join(import.meta.dirname, '..')
const ENROL = join(PACKAGE, 'example/enrol.ts')
const GUIDE = join(PACKAGE, '../../docs/machines.md')
const EMAIL = 'ada@example.org'
const PASSWORD = 'Correct-Horse-42-Staple'
const SECRET = 'key-of-the-deployment'

const folder = mkdtempSync(join(tmpdir(), 'machine-'))
let server: Awaited<ReturnType<typeof startAccountServer>>
beforeAll(async () => {
  server = await startAccountServer()
  await build({ root: PACKAGE, logLevel: 'silent', build: { outDir: folder } })
})
afterAll(async () => {
  await server.stop()
  rmSync(folder, { recursive: true })
})

/** Runs a program in the fresh folder, as a person would. */
async function run(args: string[], { env = {}, input = '' }: { env?: NodeJS.Dict<string>; input?: string } = {}) {
  const program = spawn(process.execPath, args, { cwd: folder, env: { PATH: process.env.PATH, ...env } })
  program.stdin.end(input)
  const [output, errors] = await Promise.all([text(program.stdout), text(program.stderr), once(program, 'close')])
  return { status: program.exitCode, output, errors }
}

/** Signs Ada up, with an API secret in her vault. */
async function anOwner() {
  const accounts = new AccountClient({ baseUrl: server.url })
  await accounts.startSignup(EMAIL)
  const code = (await accounts.devCode(EMAIL))!
  const signedIn = await accounts.finishSignup({ email: EMAIL, code, password: PASSWORD })
  const api = apiForSession(signedIn, { baseUrl: server.url })
  const { session, keyBundle, vault } = await createInitialVault(PASSWORD, signedIn.accountId)
  await api.putKeyBundle(keyBundle)
  await api.putVault(vault)
  const payload = { type: 'api_secret', title: 'Deploy key', secret: SECRET }
  await api.putItem(await session.createItem(vault.id, crypto.randomUUID(), payload))
  return api
}

it('a machine makes its keys, is enrolled, and starts one command with the secret, as often as its owner allows', async () => {
  const owner = await anOwner()

  const made = await run(['tavra-machine.mjs', 'keygen', '--label', 'ci', '--out', 'machine-key.json'])
  expect(made).toMatchObject({ status: 0, errors: '' })
  const key = readFileSync(join(folder, 'machine-key.json'), 'utf8')
  expect(statSync(join(folder, 'machine-key.json')).mode & 0o777).toBe(0o600)
  const { hpkePrivateKey, signingPrivateKey } = JSON.parse(key)
  for (const secret of [hpkePrivateKey, signingPrivateKey]) expect(made.output).not.toContain(secret)

  writeFileSync(join(folder, 'machine-public.txt'), made.output)
  const fingerprint = made.output.match(/^fingerprint: (.+)$/m)![1]!
  const asked = ['--server', server.url, '--email', EMAIL, '--machine', 'machine-public.txt', '--secret', 'Deploy key']
  const options = [...asked, '--fingerprint', fingerprint, '--uses-a-day', '1']
  const enrolled = await run([ENROL, ...options], { input: `${PASSWORD}\n` })
  expect(enrolled).toMatchObject({ status: 0, errors: 'Vault password: \n' })

  const [, script] = readFileSync(GUIDE, 'utf8').match(/```js\n(.+?)```/s)!
  writeFileSync(join(folder, 'with-secret.mjs'), script!)
  const env: NodeJS.Dict<string> = { ...parseEnv(enrolled.output), TAVRA_MACHINE_KEY: key }
  const showEnvironment = ['with-secret.mjs', 'DEPLOY_KEY', process.execPath, '-p', 'JSON.stringify(process.env)']

  const first = await run(showEnvironment, { env })
  expect(first).toMatchObject({ status: 0, errors: '' })
  const { DEPLOY_KEY, ...others } = JSON.parse(first.output)
  expect(DEPLOY_KEY).toBe(SECRET)
  for (const secret of [SECRET, hpkePrivateKey, env.TAVRA_MACHINE_TOKEN!]) {
    expect(JSON.stringify(others)).not.toContain(secret)
  }

  const second = await run(showEnvironment, { env })
  expect(second).toMatchObject({ status: 1, output: '', errors: expect.stringContaining("code: 'http_403'") })
  const refused = await server.send('POST', '/api/machine/v1/use', {
    as: null,
    headers: { authorization: `Bearer ${env.TAVRA_MACHINE_TOKEN}` },
    body: { itemId: env.SECRET_ITEM, runId: 'run-3' },
  })
  expect(refused).toMatchObject({ status: 403, body: { version: 1, error: 'daily_limit', message: 'daily_limit' } })

  const log = await owner.listAgentAudit()
  expect(log).toMatchObject([
    { eventType: 'execution.succeeded', actorId: 'Build server', channel: 'machine' },
    { eventType: 'execution.started', actorId: 'Build server', channel: 'machine' },
  ])
})
