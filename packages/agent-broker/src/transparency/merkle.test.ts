/*
 * Holds the Merkle tree functions to published heads and proofs, then to every tree of up to 64
 * leaves, and last to input of the wrong kind. The generating functions and `MerkleTree` supply
 * heads and proofs, and the verifying functions must accept these and refuse each altered copy.
 * Most tests build on `leavesOf`, whose shorter lists are the beginnings of its longer ones, so
 * that a slice of the leaves is an older tree. Generating may throw on bad arguments, while
 * verifying has to answer false.
 */
import { createHash } from 'node:crypto'
import { describe, expect, it } from 'vitest'
import {
  generateMerkleConsistencyProof,
  generateMerkleInclusionProof,
  MerkleTree,
  merkleLeafHash,
  merkleNodeHash,
  merkleTreeHead,
  verifyMerkleConsistencyProof,
  verifyMerkleInclusionProof,
} from '../index.ts'

/**
 * Computed with Node's own hash and not with the library that the tree uses, so the expected value
 * is independent of it.
 */
const EMPTY_HEAD = new Uint8Array(createHash('sha256').digest())

/** Certificate Transparency's public test tree: each leaf, and the head of the tree that ends with it. */
const PUBLISHED_TREE = [
  ['', '6e340b9cffb37a989ca544e6bb780a2c78901d3fb33738768511a30617afa01d'],
  ['00', 'fac54203e7cc696cf0dfcb42c92a1d9dbaf70ad9e621f4bd8d98662f00e3c125'],
  ['10', 'aeb6bcfe274b70a14fb067a5e5578264db0fa9b51af5e0ba159158f329e06e77'],
  ['2021', 'd37ee418976dd95753c1c73862b9398fa2a2cf9b4ff0fdfe8b30cd95209614b7'],
  ['3031', '4e3bbb1f7b478dcfe71fb631631519a3bca12c9aefca1612bfce4c13a86264d4'],
  ['40414243', '76e67dadbcdf1e10e1b74ddc608abd2f98dfb16fbce75277b5232a127f2087ef'],
  ['5051525354555657', 'ddb89be403809e325750d3d263cd78929c2942b7942a34b77e122c9594a74c8c'],
  ['606162636465666768696a6b6c6d6e6f', '5dc9da79a70659a9ad559cb701ded9a2ab9d823aad2f4960cfe370eff4604328'],
] as const

/**
 * The first leaf is the empty string of bytes. It still counts as a leaf, and a tree of it alone
 * has another head than a tree without leaves.
 */
const publishedLeaves = PUBLISHED_TREE.map(([leaf]) => new Uint8Array(Buffer.from(leaf, 'hex')))
/**
 * The index is stored in one byte, so the leaves differ from each other only up to a count of 256.
 * The tests here use at most 64.
 */
const leavesOf = (count: number) => Array.from({ length: count }, (_, index) => Uint8Array.of(index, 7))

/** The same bytes with one bit of one byte turned over. */
function damaged(bytes: Uint8Array, at = bytes.length - 1) {
  // Flipping a bit changes the byte whatever its value, which overwriting it with a constant would
  // not. A leaf such as `[3, 7]` becomes `[3, 6]`, which is no other leaf of the tree.
  return bytes.map((byte, index) => (index === at ? byte ^ 1 : byte))
}

// Size 0 has a branch of its own in `head`, because an empty range has no subtree to look up or
// split.
it('the head of no leaves is the digest of nothing', async () => {
  expect(await merkleTreeHead([])).toEqual(EMPTY_HEAD)
})

// A row's head covers all rows up to and including it: the row at index 2 belongs to size 3 and is
// compared with the head of `slice(0, 3)`.
it.each(PUBLISHED_TREE.map(([, head], index) => ({ size: index + 1, head })))(
  'the published tree of $size leaves has its published head',
  async ({ size, head }) => {
    expect(Buffer.from(await merkleTreeHead(publishedLeaves.slice(0, size))).toString('hex')).toBe(head)
  },
)

// The tree of seven leaves in RFC 9162, section 2.1.5, with the names that its nodes have there.
describe('the example tree of RFC 9162', async () => {
  const leaves = leavesOf(7)
  // The seventh leaf hash is `j`, as the letters `g`, `h` and `i` belong to inner nodes.
  const [a, b, c, d, e, f, j] = await Promise.all(leaves.map(merkleLeafHash))
  const g = await merkleNodeHash(a!, b!)
  const h = await merkleNodeHash(c!, d!)
  const i = await merkleNodeHash(e!, f!)
  const k = await merkleNodeHash(g, h)
  // Seven leaves split into four and three. The last leaf has no sibling in its level, so its hash
  // moves up unchanged and is joined with `i`.
  const l = await merkleNodeHash(i, j!)

  // Siblings are listed from the leaf upwards, the order in which `climb` uses them. Leaf 3 is
  // hashed with `c`, then `g`, then `l`. Leaf 6 needs only two because it skips a level.
  it.each([
    [0, [b, h, l]],
    [3, [c, g, l]],
    [4, [f, j, k]],
    [6, [i, k]],
  ])('has the inclusion proof of leaf %i', async (leafIndex, proof) => {
    expect(await generateMerkleInclusionProof(leaves, leafIndex)).toEqual(proof)
  })

  // From 3 leaves, the proof starts with `c`, the old tree's right edge: `g` and `c` give the old
  // head, while `d`, `g` and `l` lead on to the new one. From 4 leaves the old head is `k` itself,
  // which the verifier already has, so only `l` is sent.
  it.each([
    [3, [c, d, g, l]],
    [4, [l]],
    [6, [i, j, k]],
  ])('has the consistency proof from its first %i leaves', async (oldSize, proof) => {
    expect(await generateMerkleConsistencyProof(leaves, oldSize)).toEqual(proof)
  })
})

describe('in every tree of up to 64 leaves', async () => {
  const leaves = leavesOf(64)
  // The added 64 makes 65 heads, from size 0 to size 64, so that `heads[size]` needs no offset.
  const heads = await Promise.all([...leaves.keys(), 64].map((size) => merkleTreeHead(leaves.slice(0, size))))

  /** One element too many, one too few, or one with a changed byte. */
  const nearMisses = (proof: Uint8Array[], byte: number) => [
    [...proof, EMPTY_HEAD],
    ...proof.map((_, at) => proof.toSpliced(at, 1)),
    ...proof.map((hash, at) => proof.with(at, damaged(hash, byte))),
  ]

  it('each leaf has a proof, which holds for nothing else', async () => {
    for (let size = 1; size <= 64; size++) {
      const head = heads[size]!
      for (let index = 0; index < size; index++) {
        const leaf = leaves[index]!
        // The damaged byte moves with the index, so that a comparison of only some of the 32 bytes
        // would be noticed.
        const byte = index % 32
        const proof = await generateMerkleInclusionProof(leaves.slice(0, size), index)
        const where = `leaf ${index} of ${size}`
        expect(await verifyMerkleInclusionProof(leaf, index, size, head, proof), where).toBe(true)
        expect(await verifyMerkleInclusionProof(damaged(leaf), index, size, head, proof), where).toBe(false)
        expect(await verifyMerkleInclusionProof(leaf, index, size, damaged(head, byte), proof), where).toBe(false)
        // How many siblings a walk needs depends only on index and size. One too many arrives when
        // the root is already reached, one too few ends below it, and `climb` returns null for
        // both.
        for (const wrong of nearMisses(proof, byte)) {
          expect(await verifyMerkleInclusionProof(leaf, index, size, head, wrong), where).toBe(false)
        }
      }
    }
  })

  it('each older tree has a proof, which holds for nothing else', async () => {
    for (let size = 1; size <= 64; size++) {
      const head = heads[size]!
      // Old size 0 is left out because any new head is accepted for it. The equal sizes are
      // included: their proof is empty, and the two heads are compared directly.
      for (let oldSize = 1; oldSize <= size; oldSize++) {
        const oldHead = heads[oldSize]!
        const byte = oldSize % 32
        const proof = await generateMerkleConsistencyProof(leaves.slice(0, size), oldSize)
        const where = `from ${oldSize} to ${size}`
        expect(await verifyMerkleConsistencyProof(oldSize, size, oldHead, head, proof), where).toBe(true)
        // For an old size that is a power of two, such as 4 of 5, the walk starts from the given
        // old head and so agrees with it in any case. The damage then shows in the new head.
        expect(await verifyMerkleConsistencyProof(oldSize, size, damaged(oldHead, byte), head, proof), where).toBe(
          false,
        )
        expect(await verifyMerkleConsistencyProof(oldSize, size, oldHead, damaged(head, byte), proof), where).toBe(
          false,
        )
        for (const wrong of nearMisses(proof, byte)) {
          expect(await verifyMerkleConsistencyProof(oldSize, size, oldHead, head, wrong), where).toBe(false)
        }
      }
    }
  })
})

it('a tree answers for every size that it had', async () => {
  const leaves = leavesOf(40)
  const tree = new MerkleTree()
  for (const leaf of leaves) tree.add(leaf)
  for (let size = 1; size <= 40; size++) {
    const earlier = leaves.slice(0, size)
    // One number serves as leaf index and as old size. It stays below `size`, as a leaf index
    // must, and is 0 for sizes 1 and 2, which covers the empty consistency proof as well.
    const index = Math.floor(size / 3)
    expect(tree.head(size)).toEqual(await merkleTreeHead(earlier))
    expect(tree.inclusionProof(index, size)).toEqual(await generateMerkleInclusionProof(earlier, index))
    expect(tree.consistencyProof(index, size)).toEqual(await generateMerkleConsistencyProof(earlier, index))
  }
  // Sizes beyond the leaves added so far are refused, as are fractions, before any level is looked
  // up.
  expect(() => tree.head(41)).toThrow(RangeError)
  expect(() => tree.head(1.5)).toThrow(RangeError)
})

it('verifies a leaf of a tree whose size needs more than 32 bits', async () => {
  const leaf = Uint8Array.of(1)
  // Operators that work on 32 bits would cut this index down to 5, the index that must fail below.
  const leafIndex = 2 ** 39 + 5
  // A tree of 2^40 leaves can't be built, so the 40 siblings are made up and the head is computed
  // from them.
  const proof = leavesOf(40).map((bytes) => new Uint8Array(createHash('sha256').update(bytes).digest()))
  let head = await merkleLeafHash(leaf)
  for (const [level, sibling] of proof.entries()) {
    // The bit at each level tells whether the node is a right child. The index has bits 0, 2 and
    // 39 set, so the sibling goes on the left at those three levels.
    const isRight = (BigInt(leafIndex) >> BigInt(level)) % 2n === 1n
    head = isRight ? await merkleNodeHash(sibling, head) : await merkleNodeHash(head, sibling)
  }
  expect(await verifyMerkleInclusionProof(leaf, leafIndex, 2 ** 40, head, proof)).toBe(true)
  expect(await verifyMerkleInclusionProof(leaf, 5, 2 ** 40, head, proof)).toBe(false)
})

describe('what a stranger may send', async () => {
  const leaves = leavesOf(5)
  const leaf = leaves[1]!
  const head = await merkleTreeHead(leaves)
  const headOfFour = await merkleTreeHead(leaves.slice(0, 4))
  const proof = await generateMerkleInclusionProof(leaves, 1)
  const toFive = await generateMerkleConsistencyProof(leaves, 4)
  const headOfThree = await merkleTreeHead(leaves.slice(0, 3))
  const fromThree = await generateMerkleConsistencyProof(leaves, 3)
  const longer = (hash: Uint8Array) => Uint8Array.of(...hash, 0)

  // The proof for leaf 1 of 5 has three elements, so the array of three holes has the right length
  // and fails only for its holes. The two rows about ending below and going on above the head
  // would hash to the given head. They fail because the walk must reach the root with the last
  // element, neither earlier nor later.
  it.each<[string, unknown[]]>([
    ['an empty tree', [leaf, 0, 0, EMPTY_HEAD, []]],
    ['an index behind the last leaf', [leaf, 5, 5, head, proof]],
    ['an index behind the only leaf', [leaf, 1, 1, await merkleLeafHash(leaf), []]],
    ['half an index', [leaf, 1.5, 5, head, proof]],
    ['half a size', [leaf, 1, 5.5, head, proof]],
    ['a negative index', [leaves[0], -1, 5, head, await generateMerkleInclusionProof(leaves, 0)]],
    ['an index as text', [leaf, '1', 5, head, proof]],
    ['a size above 2^53 - 1', [leaf, 1, 2 ** 53, head, proof]],
    ['a head of 33 bytes', [leaf, 1, 5, longer(head), proof]],
    ['a proof element of 33 bytes', [leaf, 1, 5, head, proof.with(0, longer(proof[0]!))]],
    ['a proof with a hole', [leaf, 1, 5, head, new Array(3)]],
    ['a proof that ends below the head', [leaf, 1, 5, await merkleLeafHash(leaf), []]],
    ['a proof that goes on above the head', [leaf, 1, 5, await merkleNodeHash(head, head), [...proof, head]]],
    ['no proof', [leaf, 1, 5, head, null]],
    ['a leaf as text', ['leaf', 1, 5, head, proof]],
  ])('proves no leaf: %s', async (_what, given) => {
    // The cast lets through values that the types forbid. A rejected promise would fail the test
    // too: the answer has to be false.
    const proved = verifyMerkleInclusionProof(...(given as Parameters<typeof verifyMerkleInclusionProof>))
    expect(await proved).toBe(false)
  })

  // The row with the empty tree and any other pairs size 5 with the head of four leaves and still
  // holds, since the new head isn't compared there. With sizes 3 and 5 and no proof, the walk has
  // no node to start from.
  it.each<[string, unknown[], boolean]>([
    ['the empty tree and itself', [0, 0, EMPTY_HEAD, EMPTY_HEAD, []], true],
    ['the empty tree and any other', [0, 5, EMPTY_HEAD, headOfFour, []], true],
    ['a tree and itself', [5, 5, head, head, []], true],
    ['four leaves and five', [4, 5, headOfFour, head, toFive], true],
    ['the empty tree with another head', [0, 5, head, head, []], false],
    ['the empty tree and itself with another head', [0, 0, EMPTY_HEAD, head, []], false],
    ['two empty trees with one wrong head', [0, 0, head, head, []], false],
    ['the empty tree with a proof', [0, 5, EMPTY_HEAD, head, [head]], false],
    ['a tree and itself with a proof', [5, 5, head, head, [head]], false],
    ['two trees of one size', [5, 5, headOfFour, head, []], false],
    ['four leaves and five without a proof', [4, 5, headOfFour, head, []], false],
    ['three leaves and five without a proof', [3, 5, headOfFour, head, []], false],
    ['three leaves and five', [3, 5, headOfThree, head, fromThree], true],
    ['a newer tree that is smaller', [5, 4, head, headOfFour, toFive], false],
    ['two leaves and one with the same head', [2, 1, head, head, []], false],
    ['half an old size', [3.5, 5, headOfThree, head, fromThree], false],
    ['half a new size', [3, 5.5, headOfThree, head, fromThree], false],
    ['an old head of 33 bytes', [3, 5, longer(headOfThree), head, fromThree], false],
    ['a new head of 33 bytes', [3, 5, headOfThree, longer(head), fromThree], false],
    ['a proof element as text', [4, 5, headOfFour, head, ['hash']], false],
  ])('as consistent: %s', async (_what, given, isConsistent) => {
    const proved = verifyMerkleConsistencyProof(...(given as Parameters<typeof verifyMerkleConsistencyProof>))
    expect(await proved).toBe(isConsistent)
  })
})

// The verifier insists on empty proofs in both consistency cases, so anything else from the
// generator would be refused.
it('a proof from nothing, or to the same tree, is empty', async () => {
  const leaves = leavesOf(6)
  expect(await generateMerkleConsistencyProof(leaves, 0)).toEqual([])
  expect(await generateMerkleConsistencyProof(leaves, 6)).toEqual([])
  expect(await generateMerkleInclusionProof(leavesOf(1), 0)).toEqual([])
})

it('refuses to prove what is not in the tree', async () => {
  const noLeaf = new RangeError('leafIndex must identify a leaf in the tree')
  await expect(generateMerkleInclusionProof([], 0)).rejects.toThrow(noLeaf)
  await expect(generateMerkleInclusionProof(leavesOf(3), 1.5)).rejects.toThrow(noLeaf)
  const noSize = new RangeError('oldSize must be between zero and the tree size')
  await expect(generateMerkleConsistencyProof(leavesOf(3), 4)).rejects.toThrow(noSize)
  await expect(generateMerkleConsistencyProof(leavesOf(3), 1.5)).rejects.toThrow(noSize)
  const noBytes = new TypeError('leaves must be a list of byte strings')
  await expect(merkleTreeHead(['leaf'] as never)).rejects.toThrow(noBytes)
  // Index 9 is out of range as well, but the list is checked while the tree is built, so the
  // `TypeError` comes first.
  await expect(generateMerkleInclusionProof('leaf' as never, 9)).rejects.toThrow(noBytes)
})
