/**
 * The log of an account's receipts, as outsiders can check it.
 *
 * The digests of the chained receipts are the leaves of a Merkle tree. The server signs checkpoints of that tree, and
 * proves that a receipt is in it and that an older tree is its beginning. Of a chain with a break it publishes nothing.
 */
import {
  type ConsistencyProof,
  type InclusionProof,
  type MerkleTree,
  receiptLogOrigin,
  signCheckpoint,
} from '@orvane-tavra/agent-broker'
import { NotFoundError } from '../../../lib/refusals.ts'
import { ValidationError } from '../../../validate/checks.ts'
import type { ReceiptSigner } from '../receipts/receipt-signer.ts'
import { createLogReader, type LogSource, type VerifiedLog } from './verified-log.ts'

/** Before its first receipt an account's log has this id. All empty trees are alike, so that tells nothing wrong. */
const NO_LOG_ID = '0'.repeat(32)

interface PublishedCheckpoint {
  origin: string
  size: number
  /** Hexadecimal. */
  rootHash: string
  /** The signed note. */
  checkpoint: string
}

/** An account's log at one moment, seen as it was at some size. */
interface Snapshot extends VerifiedLog {
  origin: string
  size: number
}

export class ReceiptTransparency {
  /** The name of the key that signs the log. */
  readonly keyId: string
  readonly #store: LogSource
  readonly #signer: ReceiptSigner
  readonly #readLog: (accountId: string) => Promise<VerifiedLog>

  constructor({ store, signer }: { store: LogSource; signer: ReceiptSigner }) {
    if (!store || !signer) throw new TypeError('a receipt transparency log needs a store and a signer')
    this.#store = store
    this.#signer = signer
    this.keyId = signer.keyId
    this.#readLog = createLogReader(store, signer.publicKeyInfo.publicKey)
  }

  /** Returns the name of the account's log. */
  origin(accountId: string): string {
    return this.#originOf(accountId, this.#store.readReceiptLogEnd(accountId).logId)
  }

  /** Returns the checkpoint of the first `size` receipts; without a size, of all. */
  async checkpoint(accountId: string, size?: number | null): Promise<PublishedCheckpoint> {
    return this.#checkpointOf(await this.#snapshot(accountId, size))
  }

  /** Proves that a receipt is among the first `size`. */
  async inclusionProof(accountId: string, receiptId: string, size?: number | null): Promise<InclusionProof> {
    const snapshot = await this.#snapshot(accountId, size)
    const link = snapshot.links.get(receiptId)
    if (!link || link.sequence > snapshot.size) throw new NotFoundError()
    const { sequence, digest } = link
    const leafIndex = sequence - 1
    const { rootHash, checkpoint } = this.#checkpointOf(snapshot)
    return {
      receiptId,
      sequence,
      digest,
      leafIndex,
      treeSize: snapshot.size,
      rootHash,
      proof: inBase64(snapshot.tree.inclusionProof(leafIndex, snapshot.size)),
      checkpoint,
    }
  }

  /** Proves that the first `from` receipts are the beginning of the first `to`. */
  async consistencyProof(accountId: string, from: number, to?: number | null): Promise<ConsistencyProof> {
    const snapshot = await this.#snapshot(accountId, to)
    if (!Number.isSafeInteger(from) || from < 1 || from > snapshot.size) {
      throw new ValidationError('from must be between 1 and the tree size')
    }
    return {
      from,
      to: snapshot.size,
      proof: inBase64(snapshot.tree.consistencyProof(from, snapshot.size)),
      fromCheckpoint: this.#checkpointOf({ ...snapshot, size: from }).checkpoint,
      toCheckpoint: this.#checkpointOf(snapshot).checkpoint,
    }
  }

  async #snapshot(accountId: string, wantedSize?: number | null): Promise<Snapshot> {
    const log = await this.#readLog(accountId)
    const size = wantedSize ?? log.tree.size
    if (!Number.isSafeInteger(size) || size < 0) throw new ValidationError('size is invalid')
    if (size > log.tree.size) throw new NotFoundError()
    return { ...log, origin: this.#originOf(accountId, log.logId), size }
  }

  #checkpointOf({ origin, size, tree }: Snapshot): PublishedCheckpoint {
    const rootHash = tree.head(size)
    const checkpoint = signCheckpoint({ signer: this.#signer, origin, size, rootHash })
    return { origin, size, rootHash: Buffer.from(rootHash).toString('hex'), checkpoint }
  }

  #originOf(accountId: string, logId: string | null): string {
    return receiptLogOrigin({ keyId: this.keyId, accountId, logId: logId ?? NO_LOG_ID })
  }
}

function inBase64(hashes: ReturnType<MerkleTree['inclusionProof']>): string[] {
  return hashes.map((hash) => Buffer.from(hash).toString('base64'))
}
