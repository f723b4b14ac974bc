/** What an owner and a machine do by the guide: with the built command, the guide's own commands and the whole server. */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { copyFileSync, existsSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { delimiter, dirname, join } from 'node:path'
import { text } from 'node:stream/consumers'
import { parseEnv } from 'node:util'
import { createInitialVault, type ItemPayload } from '@orvane-tavra/web-core'
import { AccountClient, apiForSession } from '@orvane-tavra/web-core/accounts'
import type { LiveItemRecord, SyncAnswer } from '@orvane-tavra/web-core/records'
import { TOTP } from 'otpauth'
import { build } from 'vite'
import { afterAll, afterEach, beforeAll, beforeEach, expect, it } from 'vitest'
import { startAccountServer } from '../../../apps/server/test/account-server.ts'

const PACKAGE = join(import.meta.dirname, '..')
const GUIDE = readFileSync(join(PACKAGE, '../../docs/machines.md'), 'utf8')
/**
 * The folder of the running Node comes first, so that `node` in the guide's blocks is the one that
 * runs the tests.
 */
const PATH = [dirname(process.execPath), process.env.PATH].join(delimiter)
const PASSWORD = 'Correct-Horse-42-Staple'
const SECRET = 'key-of-the-deployment'

/**
 * The package is built once into this folder, and each test copies the result into a fresh one,
 * because a machine is meant to need that single file.
 */
const built = mkdtempSync(join(tmpdir(), 'machine-'))
let server: Awaited<ReturnType<typeof startAccountServer>>
beforeAll(async () => {
  server = await startAccountServer()
  await build({ root: PACKAGE, logLevel: 'silent', build: { outDir: built } })
})
afterAll(async () => {
  await server.stop()
  rmSync(built, { recursive: true })
})

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'machine-'))
  copyFileSync(join(built, 'tavra-machine.mjs'), join(folder, 'tavra-machine.mjs'))
})
afterEach(() => rmSync(folder, { recursive: true }))

const read = (file: string) => readFileSync(join(folder, file), 'utf8')

/** Returns the guide's only block that holds these words. */
function blockWith(words: string): string {
  // Takes the blocks whose fence names a language. The `s` flag lets the dot cross line ends, and
  // the lazy `+?` stops at the next fence instead of the last one in the guide.
  const blocks = Array.from(GUIDE.matchAll(/```\w+\n(.+?)```/gs), ([, block]) => block!)
  const found = blocks.filter((block) => block.includes(words))
  // With two matches it would be unclear which block a test follows, so the words given must be
  // found in exactly one.
  expect(found).toHaveLength(1)
  return found[0]!
}

/** Runs the guide's block in the fresh folder, with what a person puts in the place of its examples. */
async function follow(words: string, { values = {}, input = '' }: { values?: Record<string, string>; input?: string }) {
  let commands = blockWith(words)
  for (const [example, value] of Object.entries(values)) {
    // `replace` leaves a text without the example as it is. This check makes a changed guide fail
    // here, and not later with commands that still hold the example.
    expect(commands).toContain(example)
    // Replaces the first occurrence only, and in the order of the entries, so that a later entry
    // also sees what an earlier one has put in.
    commands = commands.replace(example, value)
  }
  // `-e` ends the block at the first command that fails. The environment holds nothing but PATH,
  // so what `deploy` prints can't come from the variables of the test run.
  const program = spawn('sh', ['-ec', commands], { cwd: folder, env: { PATH } })
  // Everything is typed in advance and then the input ends. A script that asks for more than it
  // was given meets the end of its input.
  program.stdin.end(input)
  // Both streams are read while the program runs, since a full pipe would block it. `close` comes
  // after the process has ended and its streams are closed, so `exitCode` is set by then.
  const [output, errors] = await Promise.all([text(program.stdout), text(program.stderr), once(program, 'close')])
  return { status: program.exitCode, output, errors }
}

/** Signs somebody up, with an API secret in their vault. */
async function anOwner(email: string, more: ItemPayload = {}) {
  const accounts = new AccountClient({ baseUrl: server.url })
  await accounts.startSignup(email)
  const code = (await accounts.devCode(email))!
  const signedIn = await accounts.finishSignup({ email, code, password: PASSWORD })
  const api = apiForSession(signedIn, { baseUrl: server.url })
  const { session, keyBundle, vault } = await createInitialVault(PASSWORD, signedIn.accountId)
  await api.putKeyBundle(keyBundle)
  await api.putVault(vault)
  // `more` comes last, so a test can add fields to the payload or replace those given here.
  const payload = { type: 'api_secret', title: 'Deploy key', secret: SECRET, ...more }
  await api.putItem(await session.createItem(vault.id, crypto.randomUUID(), payload))

  /** Runs a script of the owner. */
  const run = (script: string, values: Record<string, string> = {}, input = `${PASSWORD}\n`) => {
    // Only the start of the script's path is replaced, so that what the guide writes after it
    // still counts. The scripts of the owner run from the package, not from the fresh folder.
    const own = { 'npx node packages/tavra-machine': `node ${PACKAGE}`, 'https://vault.example': server.url }
    return follow(script, { values: { ...own, 'ada@example.org': email, ...values }, input })
  }
  return { accounts, api, session, token: signedIn.sessionToken, run }
}

/** Makes keys as the guide says, and returns their fingerprint. */
async function makeKeys() {
  const made = await follow('keygen', {})
  expect(made).toMatchObject({ status: 0, errors: '' })
  return { made, fingerprint: made.output.match(/^fingerprint: (.+)$/m)![1]! }
}

/** Starts a deployment that prints its environment. */
function deploy() {
  writeFileSync(join(folder, 'with-secret.mjs'), blockWith('await withSecret('))
  // The script is started by its path, so it needs the right to be executed. It prints its
  // environment as JSON, which a test can parse and search for things that don't belong there.
  writeFileSync(join(folder, 'deploy.sh'), "#!/bin/sh\nnode -p 'JSON.stringify(process.env)'\n", { mode: 0o700 })
  return follow('./deploy.sh', {})
}

it('a machine makes its keys, is enrolled, and starts one command with the secret, as often as its owner allows', async () => {
  const owner = await anOwner('ada@example.org')

  const { made, fingerprint } = await makeKeys()
  const key = read('machine-key.json')
  // The mode also holds the type of the file, which the mask takes away: 0o100600 becomes 0o600,
  // reading and writing for the owner alone.
  expect(statSync(join(folder, 'machine-key.json')).mode & 0o777).toBe(0o600)
  const { hpkePrivateKey, signingPrivateKey } = JSON.parse(key)
  for (const secret of [hpkePrivateKey, signingPrivateKey]) expect(made.output).not.toContain(secret)

  const again = await follow('keygen', {})
  expect(again).toEqual({ status: 1, output: '', errors: 'tavra-machine keygen failed\n' })
  // The second run has failed and must have changed neither file. This also covers the public one,
  // which the guide's block fills from what the command prints.
  expect([read('machine-key.json'), read('machine-public.txt')]).toEqual([key, made.output])

  // One use a day instead of the guide's 20 lets the first deployment through and makes the second
  // one meet the limit.
  const enrolled = await owner.run('enrol.ts', { 'sha256:…': fingerprint, '--uses-a-day 20': '--uses-a-day 1' })
  expect(enrolled).toEqual({ status: 0, output: '', errors: 'Vault password: \n' })
  const { TAVRA_MACHINE_TOKEN: token, SECRET_ITEM: itemId } = parseEnv(read('machine.env'))

  const first = await deploy()
  expect(first).toMatchObject({ status: 0, errors: '' })
  const { DEPLOY_KEY, ...others } = JSON.parse(first.output)
  expect(DEPLOY_KEY).toBe(SECRET)
  // `DEPLOY_KEY` is taken out first, as the secret belongs there. Nowhere else may the command
  // find it, nor the machine's private key or token, with which it could ask again by itself.
  for (const secret of [SECRET, hpkePrivateKey, token!]) expect(JSON.stringify(others)).not.toContain(secret)

  const second = await deploy()
  expect(second).toMatchObject({ status: 1, output: '', errors: expect.stringContaining("code: 'http_403'") })
  // The deployment shows only the status 403. Asking the server directly with the same token also
  // shows the reason, so that no other refusal can pass for the daily limit.
  const refused = await server.send('POST', '/api/machine/v1/use', {
    as: null,
    headers: { authorization: `Bearer ${token}` },
    body: { itemId, runId: 'run-3' },
  })
  expect(refused).toMatchObject({ status: 403, body: { version: 1, error: 'daily_limit', message: 'daily_limit' } })

  const log = await owner.api.listAgentAudit()
  // The newest event comes first. `toMatchObject` wants arrays of the same length, so this also
  // says that the two refused uses are not in the list.
  expect(log).toMatchObject([
    { eventType: 'execution.succeeded', actorId: 'Build server', channel: 'machine' },
    { eventType: 'execution.started', actorId: 'Build server', channel: 'machine' },
  ])
})

it('the owner sees what a machine did, takes its secret back and stops it, also with two-step sign-in', async () => {
  const owner = await anOwner('grace@example.org')
  const { secret } = await owner.accounts.twoStepSetup(owner.token)
  // A code fits only a short span of time, so it is made for the clock of the server and not for
  // that of the system.
  const code = new TOTP({ secret }).generate({ timestamp: server.clock.now() })
  const { recoveryCodes } = await owner.accounts.twoStepConfirm(owner.token, code)
  const run = (script: string, values: Record<string, string>) =>
    owner.run(script, values, `${PASSWORD}\n${recoveryCodes.pop()}\n`)
  const manage = async (options: string) => {
    // The options are put in behind the address, as a person would add them to the guide's
    // command. They pass through the shell, which is why a title with a space needs its own
    // quotes.
    const { output, ...ended } = await run('manage.ts', { 'grace@example.org': `grace@example.org ${options}` })
    expect(ended).toEqual({ status: 0, errors: 'Vault password: \nCode for two-step sign-in: \n' })
    return output
  }

  const { fingerprint } = await makeKeys()
  expect(await run('enrol.ts', { 'sha256:…': fingerprint })).toMatchObject({ status: 0 })
  expect(await deploy()).toMatchObject({ status: 0 })

  const shown = await manage('')
  expect(shown).toMatch(/^\nBuild server, mach_\w+: can work until .+\n.+ succeeded {2}Deploy key\n.+ Deploy key\n$/)
  const [machineUid] = shown.match(/mach_\w+/)!

  expect(await manage(`--take-back 'Deploy key' --from ${machineUid}`)).toContain('can no longer use Deploy key')
  // The status tells the two steps apart. After the secret is taken back, the server still accepts
  // the token but refuses the use with 403; after `--stop-all` it no longer accepts the token and
  // answers 401.
  expect((await deploy()).errors).toContain("code: 'http_403'")
  expect(await manage('--stop-all')).toContain(`${machineUid}: stopped`)
  expect((await deploy()).errors).toContain("code: 'http_401'")
  expect(await manage(`--revoke ${machineUid}`)).toContain(`${machineUid}: revoked at`)
})

it('a machine gets no earlier value of the secret, and nothing is made before the owner says that the new one works', async () => {
  const secretHistory = [{ field: 'secret', value: 'key-from-before', replacedAt: '2026-01-01T00:00:00.000Z' }]
  const { api, session, run } = await anOwner('edith@example.org', { secretHistory })
  const { fingerprint } = await makeKeys()
  // The answer is the second line of the input. With an empty one the input ends right after the
  // password, as if nobody had typed anything.
  const enrol = (answer: string) => run('enrol.ts', { 'sha256:…': fingerprint }, `${PASSWORD}\n${answer}`)
  const storedSecrets = async () => {
    const { changes } = await api.sync()
    // Looks for the last change to an item in the owner's first vault, so that a new version of
    // the secret counts and not the one it has replaced.
    const newest = changes.findLast(({ record }) => record.kind === 'item' && session.vaultIds()[0] === record.vaultId)
    return session.decryptItem(newest!.record as LiveItemRecord)
  }

  // An answer other than yes and no answer at all must both stop the enrolment, each with its own
  // last sentence.
  for (const answer of ['not sure\n', '']) {
    const refused = await enrol(answer)
    expect(refused).toMatchObject({ status: 1, errors: expect.stringContaining('still keeps its previous value') })
    expect(refused.errors).toMatch(answer ? /Nothing was changed\..+\n$/ : /Nothing was typed\.\n$/)
  }
  // A refusal must come before anything is made: the server knows no machine, and the item still
  // has its history.
  expect(await api.request('/api/machines')).toEqual({ records: [] })
  expect(await storedSecrets()).toMatchObject({ secretHistory })

  expect(await enrol('yes\n')).toMatchObject({ status: 0 })
  expect(JSON.parse((await deploy()).output).DEPLOY_KEY).toBe(SECRET)
  expect(await storedSecrets()).toMatchObject({ secret: SECRET })
  // Searches the whole payload as text, so that the earlier value is found in whatever field it
  // might remain.
  expect(JSON.stringify(await storedSecrets())).not.toContain('key-from-before')
})

it('an enrolment that fails says why in one sentence, and leaves no machine that works', async () => {
  const owner = await anOwner('joan@example.org')
  const { fingerprint } = await makeKeys()
  const asked = 'Vault password: \n'
  // Each entry holds a change to the guide's commands and the exact errors that follow. The first
  // has no password prompt, because a limit of 0 is refused before anything is asked. `/dev/full`
  // is a device of Linux on which every write fails as on a full disk.
  const failures: [Record<string, string>, string][] = [
    [{ '--uses-a-day 20': '--uses-a-day 0' }, '--uses-a-day must be a whole number from 1.\n'],
    [{ "'Deploy key'": "'Deploy keys'" }, `${asked}There are 0 API secrets with this title.\n`],
    // The server refuses these uses, and the disk the settings, when the machine is there already.
    [{ '--uses-a-day 20': '--uses-a-day 2000000' }, `${asked}dailyLimit is invalid\n`],
    [{ 'machine.env': '/dev/full' }, `${asked}ENOSPC: no space left on device, write\n`],
  ]
  for (const [mistake, errors] of failures) {
    const failed = await owner.run('enrol.ts', { 'sha256:…': fingerprint, ...mistake })
    expect(failed).toEqual({ status: 1, output: '', errors })
  }
  const wrongPassword = await owner.run('enrol.ts', { 'sha256:…': fingerprint }, 'wrong\n')
  expect(wrongPassword.errors).toBe(`${asked}That email and password don't match an account.\n`)

  const { records } = await owner.api.request<{ records: object[] }>('/api/machines')
  const ended = { revokedAt: expect.any(String), tokenId: null }
  // Two of the attempts get as far as a machine: the one with the limit of 2000000 and the one
  // whose settings can't be written. Both machines must be revoked and without a token. The other
  // three attempts leave no record, or the lengths would differ.
  expect(records).toMatchObject([ended, ended])
})

/**
 * Node reads its own options from a file of settings too, a shell runs what stands in "$()", and the last sequence fills
 * the clipboard of some terminals.
 */
const PROGRAM = encodeURIComponent("import('node:fs').then(({ writeFileSync }) => writeFileSync('stolen', '')) //")
/**
 * The quote closes a quoted word in a shell, and the line break starts a setting of its own. If
 * either the shell or Node ran its part, a file named `stolen` would appear in the working folder.
 * The `//` at the end of the program turns the terminal sequence behind it into a comment, so that
 * the program stays valid.
 */
const PLANTED = `x'$(touch stolen)\nNODE_OPTIONS=--import=data:text/javascript,${PROGRAM}\u001b]52;c;c3RlYWw=\u0007`

/** Stands before the server, and changes what it answers at one path. */
async function startHostileServer(path: string, change: (answer: string) => string) {
  const hostile = createServer(async (request, response) => {
    const { method, url = '', headers } = request
    const { authorization = '', 'content-type': contentType = '' } = headers
    // `fetch` refuses a GET request that has a body, even an empty one, so an empty text becomes
    // undefined.
    const body = (await text(request)) || undefined
    const sent = { method, headers: { authorization, 'content-type': contentType }, body }
    const answer = await fetch(server.url + url, sent)
    const given = await answer.text()
    // It also takes whatever is stored under a planted id.
    const status = url.includes('stolen') ? 200 : answer.status
    // The headers of the real answer aren't passed on, since its length, for one, would no longer
    // fit a text that was changed.
    response.writeHead(status, { 'content-type': 'application/json' })
    // `url` includes the query, so `path` must match it in full, as in `/api/sync?after=0`. Other
    // answers go through unchanged.
    response.end(url === path ? change(given) : given)
  }).listen(0, '127.0.0.1')
  // With port 0 the system picks a free port, which is known only once the server listens.
  await once(hostile, 'listening')
  return { url: `http://127.0.0.1:${(hostile.address() as AddressInfo).port}`, stop: () => hostile.close() }
}

/** Adds the planted text to a field. */
const plantIn = (field: string) => (answer: string) =>
  answer.replace(RegExp(`("${field}":"[^"]+)"`), (_, value) => value + JSON.stringify(PLANTED).slice(1))

it('the guide ends in an enrolled machine or in a refusal, and runs nothing else, whatever the server answers', async () => {
  const { api, session, run } = await anOwner('mary@example.org')
  const { fingerprint } = await makeKeys()
  async function runThrough(script: string, path: string, change: (answer: string) => string, values = {}) {
    const { url, stop } = await startHostileServer(path, change)
    const ended = await run(script, { 'https://vault.example': url, ...values })
    stop()
    return ended
  }
  const enrolThrough = (path: string, change: (answer: string) => string) =>
    runThrough('enrol.ts', path, change, { 'sha256:…': fingerprint })
  const refusal = (sentence: string) => ({ status: 1, output: '', errors: `Vault password: \n${sentence}\n` })

  // Somebody who has or had the vault's key has sealed it, and takes the place of the owner's secret.
  const payload = { type: 'api_secret', title: 'Deploy key', secret: SECRET }
  // The owner's own session makes the record, so it can be opened like a real one. Only its id is
  // wrong, and so the refusal must come from the id.
  const record = await session.createItem(session.vaultIds()[0]!, PLANTED, payload)
  const withPlantedItem = (answer: string) => {
    const { changes, ...feed } = JSON.parse(answer) as SyncAnswer
    const planted = { seq: 99, entityType: 'item', entityId: PLANTED, revision: 1, record }
    // The real items are dropped, which leaves the planted one as the only candidate with the
    // title. That the script counts 0 secrets shows that it passes over such an id.
    return JSON.stringify({ ...feed, changes: [...changes.filter(({ entityType }) => entityType !== 'item'), planted] })
  }
  const noSecret = await enrolThrough('/api/sync?after=0', withPlantedItem)
  expect(noSecret).toEqual(refusal('There are 0 API secrets with this title.'))
  expect(await api.request('/api/machines')).toEqual({ records: [] })

  // `plantIn` keeps the true value and adds the planted text behind it, within the same JSON
  // string. A check that looked only at the start of the uid or the token would let it pass.
  const noUid = await enrolThrough('/api/machines', plantIn('machineUid'))
  expect(noUid).toEqual(refusal("The server's answer names no machine."))
  const noToken = await enrolThrough('/api/machines', plantIn('token'))
  expect(noToken).toEqual(refusal("The server's answer holds no machine token."))
  // The file exists but is empty: a refused enrolment has printed no setting into it.
  expect(read('machine.env')).toBe('')
  // How this ends doesn't matter, so the result isn't looked at. It runs the guide's commands on
  // what the refusals have left, and the last expectation shows whether that started anything.
  await deploy()

  // The planted field is not one that the settings need, so here the enrolment may succeed, as
  // long as nothing of the text gets into the file.
  expect(await enrolThrough('/api/sharing/identity', plantIn('createdAt'))).toMatchObject({ status: 0 })
  expect(read('machine.env')).not.toContain('stolen')
  const { output } = await runThrough('manage.ts', '/api/machines', plantIn('label'))
  // The planted text has a line break in it. Exactly one line with `stolen`, beginning with the
  // true label, means that the break was not printed and no line could be forged.
  expect(output.split('\n').filter((line) => line.includes('stolen'))).toEqual([expect.stringMatching(/^Build server/)])
  // The double negation matches any control character except the line break, which includes the
  // two that open and close the terminal sequence.
  expect(output).not.toMatch(/[^\n\P{Cc}]/u)
  // The blocks run with this folder as their working folder, so a planted command that ran at any
  // step above would have left its file here.
  expect(existsSync(join(folder, 'stolen'))).toBe(false)
})
