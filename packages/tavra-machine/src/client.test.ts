/*
 * Checks the machine client against answers that stand in for a server. Real identities and a real
 * vault are made once before the tests. From them an answer is sealed as the owner would seal it,
 * then handed to the client through a replaced fetch that records each report it receives. The
 * tests compare the client's error code with those recorded reports, since a use must be reported
 * truthfully or not at all. One test talks to a real local HTTP server instead, and the last group
 * covers reading the settings.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { inspect } from 'node:util'
import type { ItemKeyEnvelope, MachineUse, SharingIdentity } from '@orvane-tavra/web-core/records'
import { createItemKeyEnvelope, generateSharingIdentity } from '@orvane-tavra/web-core/sharing'
import { beforeAll, describe, expect, it } from 'vitest'
import { anItem, aVault, type TestVault } from '../../web-core/test/a-vault.ts'
import { readConfig, reportResult, type SecretUse, useSecret, withSecret } from './client.ts'

type Identity = Awaited<ReturnType<typeof generateSharingIdentity>>

const SECRET = 'key-of-the-deployment'
/**
 * Thirteen times two characters give the 26 that the client's pattern for a machine uid demands.
 */
const machineUid = `mach_${'a2'.repeat(13)}`
const handle = 'h'.repeat(43)

let vault: TestVault
let owner: Identity
let machine: Identity
/**
 * Has the owner's user id but other keys, so the client's check of the user id passes and only the
 * key can tell the two apart.
 */
let stranger: Identity
beforeAll(async () => {
  vault = await aVault()
  owner = await generateSharingIdentity(vault.userId)
  // The keys exist before the machine has a uid, so they are made under a placeholder user id.
  machine = await generateSharingIdentity('machine-pending')
  stranger = await generateSharingIdentity(vault.userId)
})

/** What the server answers for an item that `signer` has sealed to `recipient`. */
async function anAnswer({ payload = {}, signer = owner, recipient = machine.publicRecord } = {}): Promise<MachineUse> {
  const { record: item } = await anItem(vault, { type: 'api_secret', secret: SECRET, ...payload })
  // The envelope names the machine's uid, not the placeholder. The client puts the same uid into
  // its private identity before it opens the envelope.
  const envelopeRecord = await vault.session.withItemKey(item, (itemKey) =>
    createItemKeyEnvelope({
      ownerPrivateIdentity: signer.privatePayload,
      recipientPublicIdentity: { ...recipient, userId: machineUid },
      itemId: item.id,
      vaultId: item.vaultId,
      generation: 1,
      itemKey,
    }),
  )
  return { handle, envelopeRecord, generation: 1, item }
}

/** A machine in front of a server that gives this answer to a use, and this status to a report. */
function aMachine(answer: unknown, { status = 200, reportStatus = 201 } = {}) {
  const reports: unknown[] = []
  // The item asked for is the one in the answer, so the client's comparison of ids passes unless a
  // case breaks it. Answers without an item fall back to a fixed id.
  const use: SecretUse = {
    server: 'https://vault.example',
    token: 'ot_tok_build_id_secret',
    privateIdentity: machine.privatePayload,
    ownerPublicIdentity: owner.publicRecord,
    itemId: (answer as MachineUse | null)?.item?.id ?? 'item-1',
    runId: 'run-1',
    async fetchImpl(url, { body }) {
      const isReport = url === `https://vault.example/api/machine/v1/use/${handle}/result`
      if (!isReport) return Response.json(answer, { status })
      // Recorded before the status is given, so a report that the server refuses still counts as
      // sent.
      reports.push(JSON.parse(body))
      return Response.json({}, { status: reportStatus })
    },
  }
  return { use, reports }
}

describe('a use', () => {
  it('lends the secret and reports that it went well', async () => {
    const { use, reports } = aMachine(await anAnswer())
    expect(await withSecret(use, (secret) => secret.length)).toBe(SECRET.length)
    expect(reports).toEqual([{ result: 'ok' }])
  })

  // Each answer is built by a function, because the table is read before `beforeAll` has made the
  // identities.
  it.each<[string, () => Promise<object>, string]>([
    ['sealed to another machine', () => anAnswer({ recipient: stranger.publicRecord }), 'recipient_mismatch'],
    ['signed by somebody else', () => anAnswer({ signer: stranger }), 'signer_mismatch'],
    [
      "signed by somebody else under the owner's key id",
      () => changed({ signerKeyId: owner.publicRecord.keyId }, { signer: stranger }),
      'envelope_invalid',
    ],
    ['addressed to a person', () => changed({ recipientUserId: 'ben' }), 'envelope_invalid'],
    ['of another generation', () => changed({ generation: 2 }), 'envelope_invalid'],
    [
      "with another item's key",
      async () => ({ ...(await anAnswer()), item: (await anAnswer()).item }),
      'envelope_invalid',
    ],
    ['that is a login', () => anAnswer({ payload: { type: 'login' } }), 'not_api_secret'],
    ['without an item', async () => ({ ...(await anAnswer()), item: undefined }), 'envelope_invalid'],
  ])('gives nothing out %s, and reports the failure', async (_what, answer, code) => {
    const { use, reports } = aMachine(await answer())
    await expect(useSecret(use)).rejects.toMatchObject({ name: 'TavraMachineError', code, message: code })
    // The server hears one general reason, whatever code the caller gets.
    expect(reports).toEqual([{ result: 'failed', reason: 'injection_failed' }])
  })

  async function changed(envelope: Partial<ItemKeyEnvelope>, how = {}) {
    // The envelope is altered after it was sealed, and its signature isn't renewed. With the
    // owner's key id written over the stranger's, the comparison of ids passes, and opening the
    // envelope has to fail.
    const answer = await anAnswer(how)
    return { ...answer, envelopeRecord: { ...answer.envelopeRecord, ...envelope } }
  }

  // Without a valid handle there is no use to report on, so the client must stop before any
  // report.
  it.each<[string, unknown, number, string]>([
    ['a refusal', { error: 'daily_limit' }, 403, 'http_403'],
    ['an answer without a handle', { handle: 'short' }, 200, 'response_invalid'],
    ["a proxy's page", null, 200, 'response_invalid'],
  ])('reports nothing after %s', async (_what, answer, status, code) => {
    const { use, reports } = aMachine(answer, { status })
    await expect(useSecret(use)).rejects.toMatchObject({ code })
    expect(reports).toEqual([])
  })

  it('is reported as failed when the caller fails, and never once the secret was used', async () => {
    const failing = aMachine(await anAnswer(), { reportStatus: 500 })
    // The callback's own error carries the secret. `inspect` would also print a cause or an added
    // property, so the secret may not survive there either.
    const failure = withSecret(failing.use, (secret) => Promise.reject(new Error(secret)))
    await expect(failure).rejects.toMatchObject({ code: 'callback_failed' })
    await expect(failure.catch(inspect)).resolves.not.toContain(SECRET)
    expect(failing.reports).toEqual([{ result: 'failed', reason: 'other' }])

    // The callback succeeds and the report of it fails. A second report, saying that the use
    // failed, would be untrue.
    const unheard = aMachine(await anAnswer(), { reportStatus: 500 })
    await expect(withSecret(unheard.use, () => {})).rejects.toMatchObject({ code: 'report_failed' })
    expect(unheard.reports).toEqual([{ result: 'ok' }])
  })

  it('follows no redirect, which could lead its token away', async () => {
    const asked: unknown[] = []
    const server = createServer(({ url }, response) => {
      asked.push(url)
      response.writeHead(307, { location: '/elsewhere' }).end()
    })
    // Port 0 lets the system choose a free one.
    await once(server.listen(0, '127.0.0.1'), 'listening')
    const { port } = server.address() as AddressInfo
    const { use } = aMachine(null)
    // An undefined `fetchImpl` brings back the global fetch, whose handling of redirects is what
    // counts here. The slash at the end of the address must not be doubled in the path.
    const there = { ...use, server: `http://127.0.0.1:${port}/`, fetchImpl: undefined }
    await expect(useSecret(there)).rejects.toMatchObject({ code: 'response_invalid' })
    server.close()
    // A followed redirect would add "/elsewhere" to this list.
    expect(asked).toEqual(['/api/machine/v1/use'])
  })
})

// The handle becomes part of the path, so one with dots and slashes could reach another route. All
// three are refused before anything is sent.
it.each<[string, object]>([
  ['another handle', { handle: '../../agent' }],
  ['no reason for a failure', { ok: false }],
  ['a reason in its own words', { ok: false, reason: 'the key is abc' }],
])('sends no report with %s', async (_what, over) => {
  const { use, reports } = aMachine(null)
  await expect(reportResult({ ...use, handle, ok: true, ...over })).rejects.toMatchObject({ code: 'response_invalid' })
  expect(reports).toEqual([])
})

describe('the settings', () => {
  // A function, since the identities exist only once `beforeAll` has run. What `over` holds wins,
  // even when it is undefined.
  const settings = (over: object = {}) => ({
    TAVRA_SERVER: 'https://vault.example',
    TAVRA_MACHINE_TOKEN: 'ot_tok_build_id_secret',
    TAVRA_MACHINE_KEY: JSON.stringify(machine.privatePayload),
    TAVRA_MACHINE_OWNER: JSON.stringify(owner.publicRecord satisfies SharingIdentity),
    ...over,
  })

  // Parsing adds a slash to a bare host, and one slash at the end is then removed, so paths can be
  // appended to either form.
  it.each([
    ['https://vault.example/', 'https://vault.example'],
    ['https://example.org/vault/', 'https://example.org/vault'],
    ['http://localhost:4173', 'http://localhost:4173'],
    ['http://[::1]:4173', 'http://[::1]:4173'],
  ])('take the server %s', (server, base) => {
    expect(readConfig(settings({ TAVRA_SERVER: server }))).toEqual({
      server: base,
      token: 'ot_tok_build_id_secret',
      privateIdentity: machine.privatePayload,
      ownerPublicIdentity: owner.publicRecord,
    })
  })

  // A lone "?" leaves the parsed query empty and shows only in the whole address. The owner "null"
  // is valid JSON, and fails when its `kind` is read.
  it.each<[string, object]>([
    ['a server without encryption', { TAVRA_SERVER: 'http://vault.example' }],
    ['a server whose name only begins like this device', { TAVRA_SERVER: 'http://localhost.example' }],
    ['a server with a query', { TAVRA_SERVER: 'https://vault.example/?' }],
    ['a server with a user name', { TAVRA_SERVER: 'https://ada@vault.example' }],
    ['no server', { TAVRA_SERVER: undefined }],
    ["a person's session", { TAVRA_MACHINE_TOKEN: 'a'.repeat(43) }],
    ['a damaged key', { TAVRA_MACHINE_KEY: '{"hpkePrivateKey":"secret' }],
    ['the public key in place of the private one', { TAVRA_MACHINE_KEY: '{"type":"sharingIdentity"}' }],
    ['no owner', { TAVRA_MACHINE_OWNER: 'null' }],
  ])('are refused with %s, and none is quoted', (_what, over) => {
    // The pattern spans the whole message, so not even part of a setting can stand beside the
    // code.
    expect(() => readConfig(settings(over))).toThrow(/^response_invalid$/)
  })
})
