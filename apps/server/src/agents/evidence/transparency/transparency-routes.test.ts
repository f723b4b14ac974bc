/*
 * Asks a running test server for checkpoints and proofs over HTTP, as the owner of an account, as
 * an agent and with a session that ends midway. One account with five chained receipts, `one` to
 * `five`, is set up once and shared by all tests. The expected sizes and places rest on that, so a
 * test that changes the database or ends a session must leave the shared account as it found it.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import { startTestServer } from '../../../../test/test-server.ts'
import { anAccountService } from '../../../accounts/test/an-account-service.ts'
import { immediate } from '../../../database/transaction.ts'
import { createReceiptWriter } from '../receipts/receipt-writer.ts'
import { aReceipt, aSigner } from '../receipts/test/sample-receipts.ts'

const CHECKPOINT = '/api/v1/agent-use/checkpoint'
const CONSISTENCY = '/api/v1/agent-use/consistency'
const proofOf = (id: string) => `/api/v1/agent-use/receipts/${id}/proof`

/**
 * The server and the receipt writer need the same signer: another call of `aSigner` would make
 * another key, and the chain would not verify.
 */
const receiptSigner = aSigner()
let accounts: ReturnType<typeof anAccountService>
let server: Awaited<ReturnType<typeof startTestServer>>
let accountId: string
let headers: { authorization: string }

beforeAll(async () => {
  accounts = anAccountService()
  const { store } = accounts
  server = await startTestServer({ store, auth: { mode: 'accounts', accounts: accounts.service }, receiptSigner })
  const session = await accounts.signUp('ada@example.org')
  accountId = session.accountId
  headers = { authorization: `Bearer ${session.sessionToken}` }
  const write = createReceiptWriter({ receipts: store, signer: receiptSigner })
  // The order gives the sequence, so `three` is receipt 3 with leaf index 2. Each receipt is
  // written in a transaction of its own.
  for (const id of ['one', 'two', 'three', 'four', 'five']) {
    immediate(store.db, () => write(aReceipt(id, { ownerUserId: accountId })))
  }
})
afterAll(async () => {
  accounts.service.close()
  await server.stop()
})

/**
 * Sends the owner's session token and keeps just status and body, so that `toEqual` can compare a
 * whole answer.
 */
async function get(path: string) {
  const { status, body } = await server.send('GET', path, { as: null, headers })
  return { status, body }
}

it('answers the owner with the members in their order', async () => {
  const { body } = await get(CHECKPOINT)
  // The keys are compared as a list because `toEqual` and `toMatchObject` on objects ignore the
  // order of members.
  expect(Object.keys(body)).toEqual(['version', 'keyId', 'origin', 'size', 'rootHash', 'checkpoint'])
  expect(body).toMatchObject({ version: 1, keyId: 'key-1', size: 5 })
  // Leading zeros are accepted: `0005` is read as 5, the full size, so the answer equals the one
  // without a size.
  expect((await get(`${CHECKPOINT}?size=0005&format=json`)).body).toEqual(body)

  const { body: proof } = await get(`${proofOf('three')}?size=4`)
  expect(proof).toMatchObject({ version: 1, receiptId: 'three', sequence: 3, leafIndex: 2, treeSize: 4 })
  const ofProof = ['version', 'receiptId', 'sequence', 'digest', 'leafIndex', 'treeSize', 'rootHash', 'proof']
  expect(Object.keys(proof)).toEqual([...ofProof, 'checkpoint'])

  const { body: grown } = await get(`${CONSISTENCY}?from=2&to=4`)
  expect(Object.keys(grown)).toEqual(['version', 'from', 'to', 'proof', 'fromCheckpoint', 'toCheckpoint'])
  // Both answers end at size 4 of the same log, so they must carry the very same note.
  expect(grown).toMatchObject({ version: 1, from: 2, to: 4, toCheckpoint: proof.checkpoint })
})

it('answers with the bare note where that is asked for', async () => {
  // Uses `fetch` directly, since `get` passes on neither the headers nor the raw text.
  const answer = await fetch(`${server.url}${CHECKPOINT}?format=note`, { headers })
  expect(await answer.text()).toBe((await get(CHECKPOINT)).body.checkpoint)
  expect(answer.headers.get('content-type')).toBe('text/plain; charset=utf-8')
  expect(answer.headers.get('cache-control')).toBe('no-store')
  expect(answer.headers.has('access-control-allow-origin')).toBe(true)
})

const invalid = (message: string) => ({ status: 400, body: { error: 'invalid_request', message } })
const notFound = { status: 404, body: { error: 'not_found' } }

// A malformed number gives 400, and a well-formed size that the log hasn't reached gives 404. The
// size of 16 digits would still be a safe integer, yet it is refused as malformed and not as too
// large. `from` is looked at before `to`, so `from=x&to=x` complains of `from`. `from=6` is out of
// range for the five receipts and gives 400, while `to=6` asks for a tree that doesn't exist and
// gives 404.
it.each([
  [`${CHECKPOINT}?size=abc`, invalid('size is invalid')],
  [`${CHECKPOINT}?size=`, invalid('size is invalid')],
  [`${CHECKPOINT}?size=1234567890123456`, invalid('size is invalid')],
  [`${CHECKPOINT}?size=6`, notFound],
  [`${proofOf('three')}?size=-1`, invalid('size is invalid')],
  [`${proofOf('three')}?size=2`, notFound],
  [proofOf('six'), notFound],
  [`${CONSISTENCY}?to=x`, invalid('from is required')],
  [`${CONSISTENCY}?from=x&to=x`, invalid('from is invalid')],
  [`${CONSISTENCY}?from=1&to=x`, invalid('to is invalid')],
  [`${CONSISTENCY}?from=0`, invalid('from must be between 1 and the tree size')],
  [`${CONSISTENCY}?from=6`, invalid('from must be between 1 and the tree size')],
  [`${CONSISTENCY}?from=1&to=6`, notFound],
])('refuses %s', async (path, answer) => {
  expect(await get(path)).toEqual(answer)
})

it('answers no agent, and nobody whose session ended while the log was read', async () => {
  const { agentCredentials } = accounts.service
  // The credential belongs to the same account, so the 403 comes from its being an agent's and not
  // from whose log it is.
  const { credential } = agentCredentials.issue(
    { accountId, fresh: true },
    { agentId: 'bot', label: 'x', channel: 'cli' },
  )
  const asAgent = { as: null, headers: { authorization: `Bearer ${credential}` } }
  expect(await server.send('GET', CHECKPOINT, asAgent)).toMatchObject({
    status: 403,
    body: { error: 'forbidden_principal' },
  })

  // A second session of the same account is used up here, so the token in the shared `headers`
  // stays valid for the tests below.
  const { sessionToken } = accounts.signIn('ada@example.org') as { sessionToken: string }
  const read = server.store.listReceiptLinks
  // Signs the session out during the first read of the log, when the request has already been let
  // in. The 401 therefore needs a second look at the session after the reading. The real method is
  // put back first, so later reads are untouched.
  server.store.listReceiptLinks = (...asked) => {
    server.store.listReceiptLinks = read
    accounts.service.logout(accounts.service.authenticate(sessionToken))
    return read.apply(server.store, asked)
  }
  const signedOut = { as: null, headers: { authorization: `Bearer ${sessionToken}` } }
  expect(await server.send('GET', CHECKPOINT, signedOut)).toMatchObject({ status: 401 })
})

it('answers with the first break of a broken chain', async () => {
  const { db } = server.store
  // The damage is made inside a savepoint and undone at the end, because the database is shared
  // with the other tests. `ROLLBACK TO` alone would leave the savepoint open, so `RELEASE` has to
  // follow.
  db.exec('SAVEPOINT sound')
  db.exec(`UPDATE vault_agent_receipts SET record_json = replace(record_json, 'invoices', 'accounts') WHERE id = 'two'`)
  const firstBreak = { sequence: 2, receiptId: 'two', reason: 'bad_attestation' }
  // The proof asked for is of `one`, which is unchanged, and it is refused all the same: a break
  // at `two` closes the whole log.
  for (const path of [CHECKPOINT, proofOf('one'), `${CONSISTENCY}?from=1`]) {
    expect(await get(path)).toEqual({ status: 409, body: { version: 1, error: 'receipt_chain_broken', firstBreak } })
  }
  db.exec('ROLLBACK TO sound; RELEASE sound')
})

it('says that there is no log where receipts aren’t signed, whatever is asked', async () => {
  const unsigned = await startTestServer({
    store: accounts.store,
    auth: { mode: 'accounts', accounts: accounts.service },
  })
  // This server has a signer but isn't set up with accounts, and it gives the same answer as the
  // one with accounts and no signer.
  const withToken = await startTestServer({ receiptSigner })
  // With a log, the first path would give 400 for its size and the last 400 for the missing
  // `from`. The 404 shows that the lack of a log is settled before the parameters are read.
  for (const path of [`${CHECKPOINT}?size=abc`, proofOf('one'), CONSISTENCY]) {
    const answer = { status: 404, body: { version: 1, error: 'receipts_unsigned' } }
    expect(await unsigned.send('GET', path, { as: null, headers })).toMatchObject(answer)
    expect(await withToken.send('GET', path)).toMatchObject(answer)
  }
  await withToken.stop()
})
