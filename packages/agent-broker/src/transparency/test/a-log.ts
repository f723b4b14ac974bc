/*
 * Builds signed receipt logs in memory and gives the answers that the verifiers take. `aSigner`
 * makes a fresh Ed25519 key; `aLog` has it sign five receipts, each after the first naming the
 * digest of the one before, and adds those digests as leaves to one Merkle tree. Proofs and
 * checkpoints for smaller sizes come from that same tree, so they agree with each other.
 * `witnessed` and `renamed` take a finished note and add a signature to it or spoil it.
 */
import { hexToBytes } from '@noble/hashes/utils.js'
import {
  type Attestation,
  type ConsistencyProof,
  cosignCheckpoint,
  type InclusionProof,
  MerkleTree,
  type NoteSigner,
  parseCheckpoint,
  RECEIPT_CONTRACT_VERSION,
  receiptDigest,
  receiptLogOrigin,
  signCheckpoint,
  signedBytes,
} from '../../index.ts'
import { type Bytes, bytesToBase64 } from '../encodings.ts'

/**
 * Stands in each envelope and in the log's origin. They have to agree, because the verifier
 * rebuilds the origin from the envelope's key id.
 */
export const KEY_ID = 'key-1'

export type Signer = Awaited<ReturnType<typeof aSigner>>

/** Signs as the server does, but with Web Crypto, so that it also runs in a page. */
export async function aSigner() {
  const pair = (await crypto.subtle.generateKey('Ed25519', true, ['sign', 'verify'])) as CryptoKeyPair
  const info = bytesToBase64(new Uint8Array(await crypto.subtle.exportKey('spki', pair.publicKey)))
  // The key's 44 bytes make 60 characters of base64, which fit on one line of PEM.
  const publicKey = `-----BEGIN PUBLIC KEY-----\n${info}\n-----END PUBLIC KEY-----\n`
  const sign = async (bytes: Bytes) => new Uint8Array(await crypto.subtle.sign('Ed25519', pair.privateKey, bytes))

  /** Makes the note twice, since this signature can only be waited for in between. */
  async function note(make: (signer: NoteSigner) => string) {
    let asked: Uint8Array = new Uint8Array()
    function signerWith(signature: Uint8Array): NoteSigner {
      const signBytes = (bytes: Uint8Array) => {
        asked = bytes
        return signature
      }
      return { publicKeyInfo: { publicKey }, signBytes }
    }
    // This run only records which bytes are to be signed, with 64 zero bytes in place of an
    // Ed25519 signature. `make` has to ask for the same bytes again in the next run, or the
    // signature wouldn't fit them.
    make(signerWith(new Uint8Array(64)))
    return make(signerWith(await sign(new Uint8Array(asked))))
  }

  async function attest(claims: object): Promise<Attestation> {
    // Key id and algorithm come last so that no claim can replace them.
    const envelope = { ...claims, keyId: KEY_ID, algorithm: 'Ed25519' }
    const signature = bytesToBase64(await sign(signedBytes(envelope)))
    const sig = signature.replaceAll('+', '-').replaceAll('/', '_').replaceAll('=', '')
    return { envelope, integrity: { keyId: KEY_ID, algorithm: 'Ed25519', sig, digest: receiptDigest(envelope, sig) } }
  }

  return { publicKey, key: pair.publicKey, note, attest }
}

/** The log of an account with five receipts, and what the server answers about it. `said` is what else each receipt says. */
export async function aLog(signer: Signer, accountId: string, logId = 'a'.repeat(32), said: object = {}) {
  const origin = receiptLogOrigin({ keyId: KEY_ID, accountId, logId })
  const tree = new MerkleTree()
  const receipts: { attestation: Attestation }[] = []
  for (let sequence = 1; sequence <= 5; sequence++) {
    const previousDigest = receipts.at(-1)?.attestation.integrity.digest ?? null
    const place = { contractVersion: RECEIPT_CONTRACT_VERSION, ownerUserId: accountId, sequence, previousDigest }
    // `place` comes after `said`, so extra claims can't break owner, sequence or chain.
    receipts.push({ attestation: await signer.attest({ ...said, ...place }) })
    tree.add(hexToBytes(receipts.at(-1)!.attestation.integrity.digest))
  }

  const checkpoint = (size: number, name = origin) =>
    signer.note((noteSigner) => signCheckpoint({ signer: noteSigner, origin: name, size, rootHash: tree.head(size) }))

  async function inclusion(sequence: number, treeSize = 5): Promise<InclusionProof> {
    // Sequences count from 1 and leaves from 0: receipt 3 is leaf 2, whatever the size of the tree
    // that holds it.
    const { digest } = receipts[sequence - 1]!.attestation.integrity
    const leafIndex = sequence - 1
    return {
      receiptId: `receipt-${sequence}`,
      sequence,
      digest,
      leafIndex,
      treeSize,
      rootHash: Array.from(tree.head(treeSize), (byte) => byte.toString(16).padStart(2, '0')).join(''),
      proof: tree.inclusionProof(leafIndex, treeSize).map(bytesToBase64),
      checkpoint: await checkpoint(treeSize),
    }
  }

  async function consistency(from: number, to: number): Promise<ConsistencyProof> {
    const proof = tree.consistencyProof(from, to).map(bytesToBase64)
    return { from, to, proof, fromCheckpoint: await checkpoint(from), toCheckpoint: await checkpoint(to) }
  }

  return { origin, receipts, checkpoint, inclusion, consistency }
}

/** Adds a witness's signature. Returns the note, and the witness as verifiers name it. */
export async function witnessed(note: string, name = 'witness.example') {
  const signer = await aSigner()
  const signed = await signer.note((noteSigner) => cosignCheckpoint(note, { signer: noteSigner, name }))
  return { note: signed, witness: { name, publicKey: signer.publicKey } }
}

/** The same note with another first line, which its signatures don't cover. */
export function renamed(note: string): string {
  // Given a text to look for, `replace` changes the first match only, so the name stays as it was
  // wherever it occurs again.
  return note.replace(parseCheckpoint(note).origin, 'another/log')
}
