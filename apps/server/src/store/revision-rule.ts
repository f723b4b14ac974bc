import { RevisionConflictError } from './store-errors.ts'

/**
 * A record starts at revision 1 and rises by exactly 1 with each accepted write. The writer names the revision that
 * it replaces, nothing for a new record, so of two devices that change the same record the second one is refused.
 */
export function assertNextRevision(currentRevision: number, ifRevision: number | null, nextRevision: number) {
  if ((ifRevision ?? 0) !== currentRevision || nextRevision !== currentRevision + 1) {
    throw new RevisionConflictError(currentRevision)
  }
}
