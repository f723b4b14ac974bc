/** What an agent's machine does by the guides: with the built command alone, and the guides' own commands. */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, dirname, join } from 'node:path'
import { text } from 'node:stream/consumers'
import { build } from 'vite'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { aRelayAndPc } from './played-relay.ts'

const PACKAGE = join(import.meta.dirname, '..')
/**
 * The commands and scripts below are cut out of these texts, so a change in a guide changes what
 * is tested.
 */
const GUIDES = ['cloud-agents.md', 'agent-browser.md'].map((name) =>
  readFileSync(join(PACKAGE, '../../docs', name), 'utf8'),
)
/**
 * The folder of the running Node comes first, so `node` in a guide's command means the same one
 * that runs the tests.
 */
const PATH = [dirname(process.execPath), process.env.PATH].join(delimiter)

/** As the owner's PC answers at each path. */
const ANSWERS: Record<string, object> = {
  '/openai/chat/completions': { choices: [{ message: { content: 'Hello from OpenAI' } }] },
  '/anthropic/messages': { content: [{ type: 'text', text: 'Hello from Anthropic' }] },
  '/tavra-browser/v1/open': { ok: true, url: 'https://shop.example/orders', title: 'Orders' },
  '/tavra-browser/v1/read': { ok: true, title: 'Orders', text: 'Two orders', elements: [] },
}

/**
 * Lies outside the repository, so no import in it finds the workspace's packages by accident.
 */
const folder = mkdtempSync(join(tmpdir(), 'agent-'))
let played: Awaited<ReturnType<typeof aRelayAndPc>>
let command: ChildProcess
let port: string

beforeAll(async () => {
  played = await aRelayAndPc(({ url = '' }, response) => {
    // Any other call waits for ever.
    if (ANSWERS[url]) response.setHeader('content-type', 'application/json').end(JSON.stringify(ANSWERS[url]))
  })
  await build({ root: PACKAGE, logLevel: 'silent', build: { outDir: folder } })
  writeFileSync(join(folder, 'ticket'), `${played.ticketString}\n`)
  writeFileSync(join(folder, 'relay-ca.pem'), played.ca)

  // On any free port, since other tests may run beside this one.
  const start = blockWith('--ticket-file').replace(' --port 4180', '')
  // Nothing else of this process's environment is passed on. Node reads the extra certificate when
  // it starts, relative to the working folder, and without it the command would not trust the
  // played relay.
  const env = { PATH, NODE_EXTRA_CA_CERTS: 'relay-ca.pem' }
  // With `exec` the command takes the shell's place, so the signals sent to this child reach the
  // command itself.
  command = spawn('sh', ['-ec', `exec ${start}`], { cwd: folder, env, stdio: ['ignore', 'pipe', 'inherit'] })
  const [line] = await once(command.stdout!, 'data')
  expect(String(line)).toMatch(/^tavra-agent listening on http:\/\/127\.0\.0\.1:\d+ \(set your SDK base URL to it\)\n$/)
  // Only the port's digits have a space behind them; those of the address are followed by a dot or
  // a colon.
  port = String(line).match(/\d+(?= )/)![0]
})

afterAll(() => {
  command.kill('SIGKILL')
  played.stop()
  rmSync(folder, { recursive: true })
})

/** Returns the guides' only block that holds these words. */
function blockWith(words: string): string {
  // Needs a language after the opening fence, and stops at the first closing one, so two blocks
  // are never taken as one.
  const blocks = Array.from(GUIDES.join('\n').matchAll(/```\w+\n(.+?)```/gs), ([, block]) => block!)
  const found = blocks.filter((block) => block.includes(words))
  // A second block with the same words would leave open which one is tested, so that fails too, as
  // does none.
  expect(found).toHaveLength(1)
  return found[0]!
}

async function run(program: string, args: string[]) {
  const running = spawn(program, args, { cwd: folder, env: { PATH }, stdio: ['ignore', 'pipe', 'inherit'] })
  // Reads while it waits, since a program that fills the pipe would otherwise never close.
  const [output] = await Promise.all([text(running.stdout), once(running, 'close')])
  return output
}

it.each([
  ['OpenAI’s library', 'new OpenAI(', 'Hello from OpenAI\n'],
  ['Anthropic’s library', 'new Anthropic(', 'Hello from Anthropic\n'],
  ['the browser client', 'createBrowserClient(', 'Orders Two orders []\n'],
])('the guide’s script with %s works as it stands', async (_what, words, output) => {
  const modules = join(folder, 'node_modules')
  // Lets the script's imports find the libraries. The link goes away after each case, because the
  // next one creates it under the same name; removing it leaves the linked folder alone.
  symlinkSync(join(PACKAGE, '../../node_modules'), modules)
  writeFileSync(join(folder, 'script.mjs'), blockWith(words).replaceAll('4180', port))
  expect(await run('node', ['script.mjs'])).toBe(output)
  rmSync(modules)
})

it.each([
  ['openai/chat/completions', ANSWERS['/openai/chat/completions']],
  ['tavra-browser/v1/open', ANSWERS['/tavra-browser/v1/open']],
])('the guide’s call of %s without a library works as it stands', async (path, answer) => {
  // The search includes the path, which picks one block among the guides' calls. Its port is then
  // replaced by the one that the command chose.
  const call = blockWith(`curl http://127.0.0.1:4180/${path}`).replace('4180', port)
  expect(JSON.parse(await run('sh', ['-ec', call.replace('curl', 'curl -s')]))).toEqual(answer)
})

it('told to stop, the command ends its calls and exits with 0', async () => {
  const call = fetch(`http://127.0.0.1:${port}/openai/responses`)
  // This path has no entry in `ANSWERS`, so the call stays open. Once the relay sees a connection,
  // the signal below meets a call under way.
  await once(played.relay.sockets, 'connection')
  command.kill('SIGTERM')
  await expect(call).rejects.toThrow('fetch failed')
  // The exit code stays null while the command runs, and also if the signal itself kills it, so 0
  // shows that it ended by its own doing.
  await expect.poll(() => command.exitCode).toBe(0)
})
