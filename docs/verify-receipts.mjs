/**
 * Checks the agents' receipts in a copy of the database, without trusting the server that wrote them:
 *
 *   npx node docs/verify-receipts.mjs <database> <receipt keys> [checkpoint …]
 *
 * It needs nothing but the published key and Node's own cryptography. docs/receipts.md says where the files come from and
 * what the results prove.
 */
import { createHash, createPublicKey, verify } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { DatabaseSync } from 'node:sqlite'

const [databasePath, keysPath, ...checkpointPaths] = process.argv.slice(2)
if (!keysPath) {
  console.error('Usage: npx node docs/verify-receipts.mjs <database> <receipt keys> [checkpoint …]')
  process.exit(2)
}
const database = new DatabaseSync(databasePath, { readOnly: true })
const published = JSON.parse(readFileSync(keysPath, 'utf8')).keys
const keys = new Map(published.map(({ keyId, publicKey }) => [keyId, createPublicKey(publicKey)]))

const sha256 = (...parts) => parts.reduce((hash, part) => hash.update(part), createHash('sha256')).digest()

/** JSON as it is signed: members sorted by name, and no white space. */
function canonical(value) {
  if (Array.isArray(value)) return `[${value.map(canonical).join(',')}]`
  if (typeof value !== 'object' || value === null) return JSON.stringify(value)
  const members = Object.keys(value).sort()
  return `{${members.map((name) => `${JSON.stringify(name)}:${canonical(value[name])}`).join(',')}}`
}

const isSigned = (text, keyId, signature) => verify(null, Buffer.from(text), keys.get(keyId), signature)
const otherKey = (keyId) => `names the key ${keyId}, which the file of keys doesn't have`

/** Returns the signed claims of a stored receipt, or what is wrong with it. */
function readReceipt({ record_json: json, ...columns }) {
  try {
    const record = JSON.parse(json)
    const { attestation, signed, ...copies } = record
    const { envelope, integrity } = attestation
    const { contractVersion, keyId, algorithm, ...claims } = envelope
    if (!keys.has(keyId)) return { fault: otherKey(keyId) }
    const { sig } = integrity
    const digest = sha256(canonical({ ...envelope, sig })).toString('hex')
    const signature = Buffer.from(sig, 'base64url')
    const isSound =
      isSigned(canonical(envelope), keyId, signature) &&
      // Other letters behind a signature are ignored when it is read.
      signature.toString('base64url') === sig &&
      canonical(attestation) === canonical({ envelope, integrity: { keyId, algorithm, sig, digest } }) &&
      signed === true &&
      // The claims stand beside the signed ones once more, and nothing else does.
      canonical(copies) === canonical(claims) &&
      // Two members of the same name would show other readers something else.
      JSON.stringify(record) === json &&
      // The server finds and sorts receipts by these.
      columns.id === claims.id &&
      columns.owner_user_id === claims.ownerUserId &&
      columns.grant_id === claims.grantId &&
      columns.run_id === claims.runId &&
      columns.status === claims.status &&
      columns.created_at === claims.createdAt
    return isSound ? { claims, digest } : { fault: 'was changed' }
  } catch {
    return { fault: 'was changed' }
  }
}

/** The head of the Merkle tree of RFC 9162, section 2.1.1. */
function treeHead(leaves) {
  if (leaves.length === 0) return sha256()
  if (leaves.length === 1) return sha256(Buffer.of(0), leaves[0])
  let left = 1
  while (left * 2 < leaves.length) left *= 2
  return sha256(Buffer.of(1), treeHead(leaves.slice(0, left)), treeHead(leaves.slice(left)))
}

/** Walks along an account's chain. Returns its digests up to the first receipt that is wrong, and what is wrong. */
function walk(account) {
  const digests = []
  const links = database.prepare(`
    SELECT chain.sequence, chain.receipt_id, chain.digest, receipt.* FROM vault_agent_receipt_chain AS chain
    LEFT JOIN vault_agent_receipts AS receipt ON receipt.id = chain.receipt_id AND owner_user_id = account_id
    WHERE account_id = ? ORDER BY chain.sequence`)
  for (const { sequence, receipt_id: id, digest, ...receipt } of links.iterate(account)) {
    const place = digests.length + 1
    if (sequence !== place) return { digests, fault: `receipt ${place} is gone` }
    if (receipt.id === null) return { digests, fault: `receipt ${place}, ${id}, is gone` }
    const { claims, digest: signedDigest, fault } = readReceipt(receipt)
    const isNext = claims?.sequence === place && claims.previousDigest === (digests.at(-1) ?? null)
    if (!isNext || signedDigest !== digest)
      return { digests, fault: `receipt ${place}, ${id}, ${fault ?? 'was changed'}` }
    digests.push(digest)
  }
  const head = database.prepare('SELECT * FROM vault_agent_receipt_heads WHERE account_id = ?').get(account)
  const isWhole = head?.sequence === digests.length && head.digest === digests.at(-1)
  return { digests, fault: isWhole ? null : `receipts after ${digests.length} are gone` }
}

/** Compares a checkpoint, which the server signed earlier, with what the database holds today. */
function faultOfCheckpoint(note, logs) {
  const body = note.slice(0, note.indexOf('\n\n') + 1)
  const [origin, size, root] = body.split('\n')
  const line = note.split('\n').find((text) => text.startsWith(`— ${origin} `)) ?? ''
  // Four bytes that name the key stand before the signature.
  const signature = Buffer.from(line.split(' ').at(-1), 'base64').subarray(4)
  const [, , keyId, owner, logId] = origin.split('/')
  if (!keyId) return 'is no checkpoint'
  if (!keys.has(keyId)) return otherKey(keyId)
  if (!isSigned(body, keyId, signature)) return 'was not signed by this server'
  // Nothing was in the log yet, not even its id.
  if (size === '0') return null
  const log = logs.find((known) => known.owner === owner && known.logId === logId)
  if (!log) return 'belongs to a log that is gone'
  if (log.digests.length < size)
    return `holds ${size} receipts, of which only the first ${log.digests.length} are sound`
  const leaves = log.digests.slice(0, size).map((digest) => Buffer.from(digest, 'hex'))
  return treeHead(leaves).toString('base64') === root ? null : 'holds other receipts than the database'
}

function report(subject, fault, sound) {
  const line = `${fault ? 'WRONG' : 'ok   '} ${subject}: ${fault ?? sound}`
  // Ids in a changed database could hold signs that erase lines from the terminal.
  console.log(line.replaceAll(/\p{C}/gu, '?'))
  if (fault) process.exitCode = 1
}

const views = database.prepare("SELECT name FROM sqlite_schema WHERE type = 'view'").all()
for (const { name } of views) report(`view ${name}`, 'could show the server other receipts than this script')

const ACCOUNTS =
  'SELECT account_id FROM vault_agent_receipt_heads UNION SELECT account_id FROM vault_agent_receipt_chain'
const logs = database
  .prepare(ACCOUNTS)
  .all()
  .map(({ account_id: account }) => {
    const { digests, fault } = walk(account)
    report(`account ${account}`, fault, `${digests.length} receipts, none changed and none missing before the last`)
    const head = database.prepare('SELECT log_id FROM vault_agent_receipt_heads WHERE account_id = ?').get(account)
    const owner = sha256('orvane-tavra/owner/', account).toString('hex').slice(0, 32)
    return { owner, logId: head?.log_id, digests }
  })

function isUnsigned(json) {
  try {
    const { signed, attestation } = JSON.parse(json)
    return !signed && !attestation
  } catch {
    return false
  }
}

/** Looks at the receipts that stand in no chain. Only those of machines are signed. */
function reportOutside() {
  const receipts = database.prepare(`
    SELECT * FROM vault_agent_receipts
    WHERE (id, owner_user_id) NOT IN (SELECT receipt_id, account_id FROM vault_agent_receipt_chain)`)
  let firstFault = null
  let signed = 0
  let unsigned = 0
  for (const receipt of receipts.iterate()) {
    if (isUnsigned(receipt.record_json)) {
      unsigned++
      continue
    }
    signed++
    const { claims, fault } = readReceipt(receipt)
    if (fault) firstFault ??= `receipt ${receipt.id} ${fault}`
    else if (claims.sequence !== undefined) firstFault ??= `receipt ${receipt.id} was taken out of its chain`
  }
  report('outside the chains', firstFault, `${signed} signed, none changed; ${unsigned} unsigned, which prove nothing`)
}
reportOutside()

for (const path of checkpointPaths) {
  const note = readFileSync(path, 'utf8')
  const size = note.split('\n')[1]
  report(`checkpoint ${path}`, faultOfCheckpoint(note, logs), `its ${size} receipts are the first ${size} of the log`)
}
