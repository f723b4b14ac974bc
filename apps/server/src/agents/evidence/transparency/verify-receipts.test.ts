/*
 * Runs docs/verify-receipts.mjs as a process of its own on altered copies of a database and
 * compares what it prints. The database, the file of keys and three checkpoints are written once,
 * before the tests. A test hands SQL to verifyAfter, which applies it to a new copy, runs the
 * script and returns its lines, so no test sees the changes of another. The lines come in a fixed
 * order: the account, the receipts outside the chains, then the checkpoints as they were passed.
 */
import { spawnSync } from 'node:child_process'
import { copyFileSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { immediate } from '../../../database/transaction.ts'
import { CiphertextStore } from '../../../store/ciphertext-store.ts'
import { adaWithAgents, aUseOf } from '../../uses/test/ada-with-agents.ts'
import { createReceiptWriter } from '../receipts/receipt-writer.ts'
import { aReceipt, aSigner } from '../receipts/test/sample-receipts.ts'
import { ReceiptTransparency } from './receipt-transparency.ts'

const SCRIPT = new URL('../../../../../../docs/verify-receipts.mjs', import.meta.url).pathname
const USES = 1000

const folder = mkdtempSync(join(tmpdir(), 'orvane-tavra-receipts-'))
/**
 * One key signs the receipts, the checkpoints and later the rewritten history, so that a rewritten
 * receipt can't be told by its signature.
 */
const signer = aSigner()
const file = (name: string) => join(folder, name)
afterAll(() => rmSync(folder, { recursive: true }))

/** Ada's agent uses her login a thousand times. She keeps a checkpoint halfway and one at the end. */
beforeAll(async () => {
  const { clock, store, uses, credentials, anAgent, giveGrant } = adaWithAgents({ path: file('vault.sqlite'), signer })
  // Only how fast the test is depends on it.
  store.db.exec('PRAGMA synchronous = OFF')
  const log = new ReceiptTransparency({ store, signer })
  // Writes the checkpoint of the log as it is at the moment of the call, so where keep is called
  // decides how many receipts the note covers.
  const keep = async (name: string) => writeFileSync(file(name), (await log.checkpoint('ada')).checkpoint)
  const { credential, principal } = anAgent()
  const agent = credentials.identify(credential)
  const { id } = giveGrant({ maxUses: USES })
  await keep('empty.txt')

  for (let count = 1; count <= USES; count++) {
    // Faster than this, the agent would be paused.
    clock.advance(2000)
    const { handle } = uses.use(principal, aUseOf(store.getAgentGrant('ada', id)!))
    uses.result(agent, handle, { version: 1, status: 'succeeded' })
    // At the 500th use the log holds 500 receipts, the number that HALFWAY expects.
    if (count === USES / 2) await keep('halfway.txt')
  }
  await keep('end.txt')
  const write = createReceiptWriter({ receipts: store, signer })
  // These two stay outside the account's chain, one signed and one not. They are what ALONE
  // counts, and the account still has 1000.
  immediate(store.db, () => write(aReceipt('of-a-machine'), 'alone'))
  immediate(store.db, () => write(aReceipt('unsigned'), 'unsigned'))
  // The file lists this one key, so a receipt that names another is reported for that.
  writeFileSync(file('keys.json'), JSON.stringify({ version: 1, keys: [signer.publicKeyInfo] }))
  // The copies are made of this one file. With the connection still open, something could be left
  // in a journal beside it and be missing from them.
  store.close()
})

/** Runs the script on a copy of the database in which somebody has changed something. Returns its lines, the ids cut. */
function verifyAfter(change: string, notes = ['halfway.txt', 'end.txt']) {
  // Overwrites the copy of the run before, so changes don't add up.
  copyFileSync(file('vault.sqlite'), file('copy.sqlite'))
  const copy = new DatabaseSync(file('copy.sqlite'))
  // Read before the change runs, since some changes delete this very link.
  const { id } = copy.prepare('SELECT receipt_id AS id FROM vault_agent_receipt_chain WHERE sequence = 700').get()!
  // The trigger goes first, so that it can't stop a change to the links. An empty change still
  // drops it, and the script is expected to find nothing wrong then.
  copy.exec(`DROP TRIGGER vault_agent_receipt_chain_immutable; ${change}`)
  copy.close()
  const files = ['copy.sqlite', 'keys.json', ...notes].map(file)
  const { stdout, status } = spawnSync(process.execPath, [SCRIPT, ...files], { encoding: 'utf8' })
  // The folder and the id differ from run to run. Cutting them leaves lines that can be compared
  // with constants: a path becomes /end.txt, the id ID-700. Without trimEnd the last line would be
  // empty.
  const lines = stdout.replaceAll(folder, '').replaceAll(String(id), 'ID-700').trimEnd().split('\n')
  // Checked in every run, whatever the test is about: one line with WRONG must give exit status 1,
  // none must give 0.
  expect(status).toBe(lines.some((line) => line.startsWith('WRONG')) ? 1 : 0)
  return lines
}

const ACCOUNT = 'ok    account ada: 1000 receipts, none changed and none missing before the last'
const ALONE = 'ok    outside the chains: 1 signed, none changed; 1 unsigned, which prove nothing'
const NONE_OUTSIDE = 'ok    outside the chains: 0 signed, none changed; 0 unsigned, which prove nothing'
const HALFWAY = 'ok    checkpoint /halfway.txt: its 500 receipts are the first 500 of the log'
const END = 'ok    checkpoint /end.txt: its 1000 receipts are the first 1000 of the log'

it('finds nothing wrong with what the server wrote', () => {
  expect(verifyAfter('')).toEqual([ACCOUNT, ALONE, HALFWAY, END])
})

it('takes a checkpoint from before the first use for what it is', () => {
  const empty = 'ok    checkpoint /empty.txt: its 0 receipts are the first 0 of the log'
  expect(verifyAfter('', ['empty.txt'])).toEqual([ACCOUNT, ALONE, empty])
})

it('finds a view that could show the server other receipts', () => {
  // The view returns the same rows as the renamed table, so no receipt differs. It is the view
  // itself that has to be reported, and in the first line.
  const swapped = `ALTER TABLE vault_agent_receipts RENAME TO kept;
    CREATE VIEW vault_agent_receipts AS SELECT * FROM kept`
  expect(verifyAfter(swapped)[0]).toBe(
    'WRONG view vault_agent_receipts: could show the server other receipts than this script',
  )
})

/** The receipts with these numbers say something else. */
const changed = (places: string) =>
  `UPDATE vault_agent_receipts SET record_json = replace(record_json, 'invoices', 'accounts')
   WHERE id IN (SELECT receipt_id FROM vault_agent_receipt_chain WHERE sequence IN (${places}))`
/**
 * With receipt 700 as the first break, 699 are sound. The checkpoint halfway, at 500, lies before
 * the break and stays good.
 */
const END_OF_699 = 'WRONG checkpoint /end.txt: holds 1000 receipts, of which only the first 699 are sound'

// Each row has a title, a change and the first line expected. All of them break receipt 700. The
// first row also changes 800, which must not be named. The row with a second status relies on
// JSON.parse keeping the last of two equal names, so the parsed record can look unchanged although
// its text isn't. In the row with the other key, char(27) is a control character, which has to be
// printed as a question mark.
it.each([
  ['was changed', changed('800, 700'), 'WRONG account ada: receipt 700, ID-700, was changed'],
  [
    'was changed beside its signed part',
    `UPDATE vault_agent_receipts SET record_json = json_set(record_json, '$.targetId', 'login-2')
     WHERE id = (SELECT receipt_id FROM vault_agent_receipt_chain WHERE sequence = 700)`,
    'WRONG account ada: receipt 700, ID-700, was changed',
  ],
  [
    'was moved in the owner’s list',
    `UPDATE vault_agent_receipts SET created_at = '2000-01-01T00:00:00.000Z'
     WHERE id = (SELECT receipt_id FROM vault_agent_receipt_chain WHERE sequence = 700)`,
    'WRONG account ada: receipt 700, ID-700, was changed',
  ],
  [
    'tells other readers something else',
    `UPDATE vault_agent_receipts SET record_json = '{"status":"denied",' || substr(record_json, 2)
     WHERE id = (SELECT receipt_id FROM vault_agent_receipt_chain WHERE sequence = 700)`,
    'WRONG account ada: receipt 700, ID-700, was changed',
  ],
  [
    'has words beside its signature',
    `UPDATE vault_agent_receipts SET record_json = json_set(record_json, '$.attestation.integrity.note', 'sound')
     WHERE id = (SELECT receipt_id FROM vault_agent_receipt_chain WHERE sequence = 700)`,
    'WRONG account ada: receipt 700, ID-700, was changed',
  ],
  [
    'names a key that was not published',
    `UPDATE vault_agent_receipts SET record_json = json_set(record_json, '$.attestation.envelope.keyId', 'other' || char(27))
     WHERE id = (SELECT receipt_id FROM vault_agent_receipt_chain WHERE sequence = 700)`,
    "WRONG account ada: receipt 700, ID-700, names the key other?, which the file of keys doesn't have",
  ],
  [
    'is gone',
    'DELETE FROM vault_agent_receipts WHERE id IN (SELECT receipt_id FROM vault_agent_receipt_chain WHERE sequence = 700)',
    'WRONG account ada: receipt 700, ID-700, is gone',
  ],
  [
    'is gone with its link',
    `DELETE FROM vault_agent_receipts WHERE id IN (SELECT receipt_id FROM vault_agent_receipt_chain WHERE sequence = 700);
     DELETE FROM vault_agent_receipt_chain WHERE sequence = 700`,
    'WRONG account ada: receipt 700 is gone',
  ],
])('names the first receipt that %s', (_what, change, found) => {
  // Compares the whole output, so damage to one receipt must not spill over to those outside the
  // chains or to the earlier checkpoint.
  expect(verifyAfter(change)).toEqual([found, ALONE, HALFWAY, END_OF_699])
})

it('finds by the kept checkpoints what the database alone no longer shows', () => {
  // The receipts go before the links, because their ids are looked up in the links.
  const cut = `DELETE FROM vault_agent_receipts WHERE id IN (SELECT receipt_id FROM vault_agent_receipt_chain WHERE sequence > 699);
    DELETE FROM vault_agent_receipt_chain WHERE sequence > 699;`
  const [account] = verifyAfter(cut)
  expect(account).toBe('WRONG account ada: receipts after 699 are gone')
  // Now the head agrees with the shortened chain: the account passes with 699 receipts, and the
  // checkpoint of the end alone shows that 1000 were there.
  const withHead = `${cut} UPDATE vault_agent_receipt_heads SET sequence = 699,
    digest = (SELECT digest FROM vault_agent_receipt_chain WHERE sequence = 699)`
  expect(verifyAfter(withHead)).toEqual([ACCOUNT.replace('1000', '699'), ALONE, HALFWAY, END_OF_699])

  // This takes the two receipts outside the chain as well, hence NONE_OUTSIDE. With no chain left
  // there is no line for the account either.
  const deleted = `DELETE FROM vault_agent_receipt_heads; DELETE FROM vault_agent_receipt_chain;
    DELETE FROM vault_agent_receipts`
  const gone = ['/halfway.txt', '/end.txt'].map((name) => `WRONG checkpoint ${name}: belongs to a log that is gone`)
  expect(verifyAfter(deleted)).toEqual([NONE_OUTSIDE, ...gone])
})

it('finds by the kept checkpoints a history that was signed again with the server’s key', () => {
  const other = new CiphertextStore(file('rewritten.sqlite'))
  const write = createReceiptWriter({ receipts: other, signer })
  immediate(other.db, () => {
    for (let count = 0; count < USES; count++) write(aReceipt(`rewritten-${count}`))
  })
  other.close()
  const tables = ['vault_agent_receipts', 'vault_agent_receipt_chain']
  const replaced = tables.map((table) => `DELETE FROM ${table}; INSERT INTO ${table} SELECT * FROM other.${table};`)
  // Of the head only the digest is replaced. Its count of 1000 fits already, and the checkpoints
  // are still matched to this log: they are said to hold other receipts, not to belong to a log
  // that is gone.
  const lines = verifyAfter(`ATTACH '${file('rewritten.sqlite')}' AS other; ${replaced.join(' ')}
    UPDATE vault_agent_receipt_heads SET digest = (SELECT digest FROM other.vault_agent_receipt_heads)`)
  const found = ['/halfway.txt', '/end.txt'].map(
    (name) => `WRONG checkpoint ${name}: holds other receipts than the database`,
  )
  expect(lines).toEqual([ACCOUNT, NONE_OUTSIDE, ...found])
})

it.each([
  ['all chains', ''],
  ['the newest links', 'WHERE sequence > 699'],
])('finds the receipts that are left when somebody deletes %s', (_what, which) => {
  // The heads are made to fit what is left, so the chain itself shows no break. Link 699 survives
  // the deletion before it and can be read here.
  const heads = which
    ? `UPDATE vault_agent_receipt_heads SET (sequence, digest) =
        (SELECT sequence, digest FROM vault_agent_receipt_chain WHERE sequence = 699)`
    : 'DELETE FROM vault_agent_receipt_heads'
  const lines = verifyAfter(`DELETE FROM vault_agent_receipt_chain ${which}; ${heads}`)
  // Which receipt is named isn't fixed, and its id is random, so a pattern has to do.
  expect(lines).toContainEqual(
    expect.stringMatching(/^WRONG outside the chains: receipt .+ was taken out of its chain$/),
  )
})

it('counts a receipt outside the chain that has lost its signature', () => {
  // Turns the signed receipt into one that calls itself unsigned. The line stays ok, and just the
  // counts move, from 1 and 1 to 0 and 2. The function json makes false a boolean and not a text.
  const change = `UPDATE vault_agent_receipts
    SET record_json = json_remove(json_set(record_json, '$.signed', json('false')), '$.attestation')
    WHERE id = 'of-a-machine'`
  expect(verifyAfter(change)[1]).toBe(NONE_OUTSIDE.replace('0 unsigned', '2 unsigned'))
})

// The last row rebuilds the table with CREATE TABLE AS, which carries over no primary key. That is
// what lets a second receipt with the same id be inserted for bob.
it.each([
  [
    'that says something else',
    `UPDATE vault_agent_receipts SET record_json = replace(record_json, 'invoices', 'accounts')
     WHERE id = 'of-a-machine'`,
    'of-a-machine',
  ],
  [
    'with words behind its signature',
    `UPDATE vault_agent_receipts SET record_json = json_set(record_json, '$.attestation.integrity.sig',
       json_extract(record_json, '$.attestation.integrity.sig') || '=approved') WHERE id = 'of-a-machine'`,
    'of-a-machine',
  ],
  [
    'that has the id of one in a chain and another owner',
    `CREATE TABLE copy AS SELECT * FROM vault_agent_receipts;
     DROP TABLE vault_agent_receipts; ALTER TABLE copy RENAME TO vault_agent_receipts;
     CREATE TEMP TABLE one AS SELECT * FROM vault_agent_receipts
       WHERE id = (SELECT receipt_id FROM vault_agent_receipt_chain WHERE sequence = 700);
     UPDATE one SET owner_user_id = 'bob'; INSERT INTO vault_agent_receipts SELECT * FROM one`,
    'ID-700',
  ],
])('finds a receipt outside the chain %s', (_what, change, id) => {
  expect(verifyAfter(change)[1]).toBe(`WRONG outside the chains: receipt ${id} was changed`)
})
