/**
 * Merkle trees as RFC 9162, section 2.1 defines them, with SHA-256.
 *
 * The head of a tree stands for all its leaves in their order. An inclusion proof shows that a leaf is in the tree, a
 * consistency proof that an older tree is the beginning of a newer one. Whoever makes a proof holds all the leaves;
 * whoever verifies one has it from a stranger, so the verifications never throw.
 */
import { sha256 } from '@noble/hashes/sha2.js'

const HASH_BYTES = 32
const LEAF = Uint8Array.of(0)
const NODE = Uint8Array.of(1)
const EMPTY_HEAD = sha256(new Uint8Array())

type Hash = Uint8Array

export async function merkleLeafHash(leaf: Uint8Array): Promise<Hash> {
  return leafHash(leaf)
}

export async function merkleNodeHash(left: Hash, right: Hash): Promise<Hash> {
  return nodeHash(left, right)
}

export async function merkleTreeHead(leaves: readonly Uint8Array[]): Promise<Hash> {
  return treeOf(leaves).head()
}

/** Proves that the leaf at this index is in the tree of all the leaves. */
export async function generateMerkleInclusionProof(leaves: readonly Uint8Array[], leafIndex: number): Promise<Hash[]> {
  return treeOf(leaves).inclusionProof(leafIndex)
}

/** Proves that the tree of the first `oldSize` leaves is the beginning of the tree of all the leaves. */
export async function generateMerkleConsistencyProof(leaves: readonly Uint8Array[], oldSize: number): Promise<Hash[]> {
  return treeOf(leaves).consistencyProof(oldSize)
}

/**
 * A tree that grows leaf by leaf. It keeps the heads of its full subtrees, so that a head or a proof takes a few hashes
 * however many leaves there are. It also answers for the tree that it was at an earlier size.
 */
export class MerkleTree {
  /** The heads of the full subtrees by their height, each level from the left. The lowest level holds the leaf hashes. */
  readonly #levels: Hash[][] = [[]]

  get size(): number {
    return this.#levels[0]!.length
  }

  add(leaf: Uint8Array): void {
    let hash = leafHash(leaf)
    for (let height = 0; ; height++) {
      const level = this.#levels[height] ?? []
      this.#levels[height] = level
      const isRight = isOdd(level.length)
      level.push(hash)
      // A left subtree waits for its right sibling.
      if (!isRight) return
      hash = nodeHash(level.at(-2)!, hash)
    }
  }

  head(size = this.size): Hash {
    return size === 0 ? EMPTY_HEAD : this.#headOf(0, this.#known(size))
  }

  inclusionProof(leafIndex: number, size = this.size): Hash[] {
    if (!isSize(leafIndex) || leafIndex >= size) throw new RangeError('leafIndex must identify a leaf in the tree')
    return this.#inclusionPath(leafIndex, 0, this.#known(size))
  }

  consistencyProof(oldSize: number, size = this.size): Hash[] {
    if (!isSize(oldSize) || oldSize > size) throw new RangeError('oldSize must be between zero and the tree size')
    return oldSize === 0 ? [] : this.#consistencyPath(oldSize, 0, this.#known(size), true)
  }

  #known(size: number): number {
    if (!isSize(size) || size > this.size) throw new RangeError('the tree has never had this size')
    return size
  }

  /** Returns the head of the subtree with the leaves from `start` to before `end`, as the splits of a tree cut it. */
  #headOf(start: number, end: number): Hash {
    const size = end - start
    const height = Math.log2(size)
    if (Number.isInteger(height)) return this.#levels[height]![start / size]!
    const middle = split(start, end)
    return nodeHash(this.#headOf(start, middle), this.#headOf(middle, end))
  }

  #inclusionPath(index: number, start: number, end: number): Hash[] {
    if (end - start === 1) return []
    const middle = split(start, end)
    return index < middle
      ? [...this.#inclusionPath(index, start, middle), this.#headOf(middle, end)]
      : [...this.#inclusionPath(index, middle, end), this.#headOf(start, middle)]
  }

  /** `isOldTree` says that these leaves begin where the old tree does: the verifier then knows the old tree's head. */
  #consistencyPath(oldSize: number, start: number, end: number, isOldTree: boolean): Hash[] {
    if (oldSize === end) return isOldTree ? [] : [this.#headOf(start, end)]
    const middle = split(start, end)
    return oldSize <= middle
      ? [...this.#consistencyPath(oldSize, start, middle, isOldTree), this.#headOf(middle, end)]
      : [...this.#consistencyPath(oldSize, middle, end, false), this.#headOf(start, middle)]
  }
}

export async function verifyMerkleInclusionProof(
  leaf: Uint8Array,
  leafIndex: number,
  treeSize: number,
  treeHead: Hash,
  proof: readonly Hash[],
): Promise<boolean> {
  if (!isBytes(leaf) || !isSize(leafIndex) || !isSize(treeSize) || leafIndex >= treeSize) return false
  if (!isHash(treeHead) || !isListOf(proof, isHash)) return false
  const heads = climb(leafIndex, treeSize - 1, leafHash(leaf), proof)
  return heads !== null && areEqual(heads.newHead, treeHead)
}

export async function verifyMerkleConsistencyProof(
  oldSize: number,
  newSize: number,
  oldHead: Hash,
  newHead: Hash,
  proof: readonly Hash[],
): Promise<boolean> {
  if (!isSize(oldSize) || !isSize(newSize) || oldSize > newSize) return false
  if (!isHash(oldHead) || !isHash(newHead) || !isListOf(proof, isHash)) return false
  if (oldSize === 0 && !areEqual(oldHead, EMPTY_HEAD)) return false
  // Every tree begins with the empty one, whatever its head.
  if (oldSize === 0 && newSize > 0) return proof.length === 0
  if (oldSize === newSize) return proof.length === 0 && areEqual(oldHead, newHead)

  // The walk starts at the largest whole subtree on the old tree's right edge.
  let position = oldSize - 1
  let last = newSize - 1
  while (isOdd(position)) {
    position = half(position)
    last = half(last)
  }
  // That subtree is the old tree itself when its size is a power of two. Its head is known then, and not in the proof.
  const [start, ...siblings] = position === 0 ? [oldHead, ...proof] : proof
  const heads = start && climb(position, last, start, siblings)
  return !!heads && areEqual(heads.oldHead, oldHead) && areEqual(heads.newHead, newHead)
}

/**
 * Walks from a node to the root, as RFC 9162 does in 2.1.3.2 and 2.1.4.2. `position` is the node's place in its level and
 * `last` the place of the level's last node. The old tree ends with the starting node, so only siblings on the left belong
 * to it. Returns null when the proof is too long or too short.
 */
function climb(position: number, last: number, start: Hash, siblings: readonly Hash[]) {
  let oldHead = start
  let newHead = start
  for (const sibling of siblings) {
    if (last === 0) return null
    if (isOdd(position) || position === last) {
      oldHead = nodeHash(sibling, oldHead)
      newHead = nodeHash(sibling, newHead)
      // A last node without a sibling moves up as it is.
      while (!isOdd(position) && position !== 0) {
        position = half(position)
        last = half(last)
      }
    } else {
      newHead = nodeHash(newHead, sibling)
    }
    position = half(position)
    last = half(last)
  }
  return last === 0 ? { oldHead, newHead } : null
}

/** The left part takes as many leaves as the largest power of two that leaves something for the right. */
function split(start: number, end: number): number {
  let leftSize = 1
  while (leftSize * 2 < end - start) leftSize *= 2
  return start + leftSize
}

function treeOf(leaves: readonly Uint8Array[]): MerkleTree {
  if (!isListOf(leaves, isBytes)) throw new TypeError('leaves must be a list of byte strings')
  const tree = new MerkleTree()
  for (const leaf of leaves) tree.add(leaf)
  return tree
}

function leafHash(leaf: Uint8Array): Hash {
  return sha256.create().update(LEAF).update(leaf).digest()
}

function nodeHash(left: Hash, right: Hash): Hash {
  return sha256.create().update(NODE).update(left).update(right).digest()
}

function isListOf(value: unknown, isEntry: (entry: unknown) => boolean): boolean {
  // Copied first, since `every` passes over the holes of a list.
  return Array.isArray(value) && [...value].every(isEntry)
}

function isBytes(value: unknown): value is Uint8Array {
  return value instanceof Uint8Array
}

function isHash(value: unknown): value is Hash {
  return isBytes(value) && value.length === HASH_BYTES
}

/** Sizes and indexes go up to 2^53 - 1, so they are halved by division: bit operators end at 32 bits. */
function isSize(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 0
}

function isOdd(size: number): boolean {
  return size % 2 === 1
}

function half(size: number): number {
  return Math.floor(size / 2)
}

function areEqual(one: Hash, other: Hash): boolean {
  return one.every((byte, index) => byte === other[index])
}
