/**
 * The digest that ties an approval to what the owner read about the operation.
 *
 * The client sends it, and the server computes it again from the summary beside it.
 */
import { sha256 } from '@noble/hashes/sha2.js'
import { bytesToHex } from '@noble/hashes/utils.js'
import { canonicalJson } from './canonical-json.ts'

/** Returns "sha256:" and the digest of the summary's canonical JSON. Synchronous, since transactions can't wait. */
export function inputDigest(summary: unknown): string {
  return `sha256:${bytesToHex(sha256(new TextEncoder().encode(canonicalJson(summary))))}`
}

/** The asynchronous form of `inputDigest`, for clients. */
export async function approvalInputDigest(summary: unknown): Promise<string> {
  return inputDigest(summary)
}
