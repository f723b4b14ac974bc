import { isPlainObject } from '../validate/checks.ts'

export interface WriteRequest {
  record: unknown
  /** The revision that the write replaces; null for a new record. */
  ifRevision: number | null
}

/** Reads a body without checking it. For a body that is no object, `record` is undefined, which its check refuses. */
export function writeRequest(body: unknown): WriteRequest {
  const { record, ifRevision } = isPlainObject(body) ? body : {}
  return { record, ifRevision: ifRevision == null ? null : revisionNumber(ifRevision) }
}

/** Returns NaN for a value that can't be read as a number: NaN conflicts with every revision. */
function revisionNumber(value: unknown): number {
  return typeof value === 'number' || typeof value === 'string' ? Number(value) : Number.NaN
}
