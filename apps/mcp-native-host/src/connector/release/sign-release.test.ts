/*
 * Signs a connector with the `runSignRelease` command and reads the result back with the
 * launcher's own `readAndVerifySignedConnector`, so that the two sides are held to one format.
 * `aSigningJob` prepares valid inputs, and its `run` lets a test replace the arguments or single
 * settings, then returns the status with everything printed. Refusals are compared with one shared
 * result, `REFUSED`.
 */
import { readFile, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { aFolder } from '../../../../../packages/local-agents/test/a-folder.ts'
import { aPublisher, KEY_ID } from '../test/a-release.ts'
import { MANIFEST_FILE, SIGNATURE_FILE } from './release-files.ts'
import { runSignRelease, signConnectRelease } from './sign-release.ts'
import { readAndVerifySignedConnector } from './verify-release.ts'

/** A folder with a connector and the publisher's key, and a way to run the command there. */
async function aSigningJob(keyType?: string) {
  const folder = await aFolder()
  const { privateKey, trusted } = aPublisher(keyType)
  const connector = join(folder, 'tavra-connect.mjs')
  const keyFile = join(folder, 'publisher.pem')
  await writeFile(connector, 'console.log("connected")')
  await writeFile(keyFile, privateKey)

  const settings = {
    TAVRA_RELEASE_SIGNING_KEY_FILE: keyFile,
    TAVRA_RELEASE_VERSION: '1.2.3-rc.1',
    TAVRA_RELEASE_KEY_ID: KEY_ID,
  }
  // Both streams are silenced only while the command runs. What went to standard output comes
  // first in `printed`, whatever the real order was.
  async function run({ args = [connector], env = {} }: { args?: string[]; env?: Record<string, string> } = {}) {
    const out = vi.spyOn(process.stdout, 'write').mockReturnValue(true)
    const err = vi.spyOn(process.stderr, 'write').mockReturnValue(true)
    const status = await runSignRelease(args, { ...settings, ...env })
    const printed = [...out.mock.calls, ...err.mock.calls].join('')
    out.mockRestore()
    err.mockRestore()
    return { status, printed }
  }
  return { folder, connector, keyFile, trusted, run }
}

/**
 * One text for every cause, so these cases can't tell which check refused.
 */
const REFUSED = { status: 1, printed: 'Connector signing refused; check the protected release inputs.\n' }

it('a signed connector is accepted by the launcher that trusts the publisher', async () => {
  const { folder, connector, keyFile, trusted, run } = await aSigningJob()
  const link = join(folder, 'link-to-the-key')
  // The key may be reached through a link, unlike the connector, which the launcher's side reads
  // under its own path here.
  await symlink(keyFile, link)
  expect(await run({ env: { TAVRA_RELEASE_SIGNING_KEY_FILE: link } })).toEqual({
    status: 0,
    printed: 'Signed connector manifest created for release review.\n',
  })

  const verified = await readAndVerifySignedConnector(connector, trusted)
  expect(verified).toEqual({ release: '1.2.3-rc.1', keyId: KEY_ID, bundle: await readFile(connector) })
  // The pattern fixes the order of the fields and allows no line break at the end, because the
  // signature covers the manifest's exact bytes. `console.log("connected")` is 24 bytes long.
  expect(await readFile(join(folder, MANIFEST_FILE), 'utf8')).toMatch(
    /^\{"format":1,"file":"tavra-connect\.mjs","release":"1\.2\.3-rc\.1","bytes":24,"sha256":"[0-9a-f]{64}"\}$/,
  )
  // An Ed25519 signature has 64 bytes, which make 86 characters in base64url without padding.
  expect(await readFile(join(folder, SIGNATURE_FILE), 'utf8')).toMatch(
    /^\{"keyId":"publisher-1","signature":"[A-Za-z0-9_-]{86}"\}$/,
  )
})

it('a second signature never takes the place of the first', async () => {
  const { folder, run } = await aSigningJob()
  await run()
  const first = await readFile(join(folder, MANIFEST_FILE), 'utf8')
  // The other version would give a different manifest, so an overwritten file would show up in the
  // comparison below.
  expect(await run({ env: { TAVRA_RELEASE_VERSION: '2.0.0' } })).toEqual(REFUSED)
  expect(await readFile(join(folder, MANIFEST_FILE), 'utf8')).toBe(first)
})

// The cases with `env` spoil one setting and keep the rest valid. `1.2` lacks the third number
// that `RELEASE_VERSION` asks for, and `PUBLISHER_KEY_ID` has no place for a blank.
it.each([
  ['no connector', { args: [] }],
  ['two connectors', { args: ['tavra-connect.mjs', 'tavra-connect.mjs'] }],
  ['a file of another name', { args: ['tavra-connect (1).mjs'] }],
  ['a folder in place of the key', { env: { TAVRA_RELEASE_SIGNING_KEY_FILE: '/' } }],
  ['no version', { env: { TAVRA_RELEASE_VERSION: '' } }],
  ['a version of two numbers', { env: { TAVRA_RELEASE_VERSION: '1.2' } }],
  ['a key id with a blank', { env: { TAVRA_RELEASE_KEY_ID: 'publisher 1' } }],
])('nothing is signed for %s', async (_case, given) => {
  const { run } = await aSigningJob()
  expect(await run(given)).toEqual(REFUSED)
})

it.each(['rsa', 'ed448'])('a key of the kind %s signs nothing', async (type) => {
  const { run } = await aSigningJob(type)
  expect(await run()).toEqual(REFUSED)
  // The command hides its reason, so the signing function is called directly to show that the kind
  // of key is what it objects to.
  expect(() => signConnectRelease(Buffer.from('x'), '1.2.3', KEY_ID, aPublisher(type).privateKey)).toThrow(
    'publisher signing key must use Ed25519',
  )
})
