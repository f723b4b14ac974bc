import { createPrivateKey, type KeyObject } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { signsKnownReceipts } from '../agents/evidence/receipts/known-signing-key.ts'
import {
  createReceiptSigner,
  isEd25519,
  isReceiptKeyId,
  type ReceiptSigner,
} from '../agents/evidence/receipts/receipt-signer.ts'
import type { Database } from '../database/open-database.ts'
import type { Environment } from '../lib/environment.ts'

const KEY_FILE = 'ORVANE_TAVRA_RECEIPT_SIGNING_KEY_FILE'
const KEY_ID = 'ORVANE_TAVRA_RECEIPT_KEY_ID'

/** Null while receipts aren't signed. */
export function receiptSignerFromEnv(
  env: Environment = process.env,
  readFile: (path: string) => string | Buffer = readFileSync,
): ReceiptSigner | null {
  const { [KEY_FILE]: keyFile, [KEY_ID]: keyId } = env
  if (!keyFile && !keyId) return null
  if (!keyFile || !keyId) throw new Error(`receipt signing needs both ${KEY_FILE} and ${KEY_ID}, or neither`)
  const privateKey = readSigningKey(keyFile, readFile)
  if (!isReceiptKeyId(keyId)) throw new Error(`${KEY_ID} must be 1-128 characters of A-Z, a-z, 0-9, . _ : -`)
  return createReceiptSigner({ privateKey, keyId })
}

/** Refuses a key that would spoil the logs which are there. `db` is null where there is no database yet. */
export function assertKnownSigner(db: Database | null, signer: ReceiptSigner | null) {
  if (!db || !signer || signsKnownReceipts(db, signer)) return
  throw new Error(
    `${KEY_FILE} isn't the key that has signed the receipts of this vault. With another one, their logs would be unsound for good.`,
  )
}

function readSigningKey(path: string, readFile: (path: string) => string | Buffer): KeyObject {
  let pem: string | Buffer
  try {
    pem = readFile(path)
  } catch {
    throw new Error(`${KEY_FILE} can't be read`)
  }
  try {
    const key = createPrivateKey(pem)
    if (isEd25519(key)) return key
  } catch {
    // Whatever is wrong with the file, the message below says what it must hold.
  }
  throw new Error(`${KEY_FILE} must hold an Ed25519 PKCS#8 PEM private key`)
}
