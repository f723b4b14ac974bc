import { RevisionConflictError } from './refusals.ts'

/**
 * A record starts at revision 1, and each accepted write raises it by exactly 1. The writer names the revision that it
 * replaces, or null for a new record. So when two devices change the same revision, the second one is refused.
 */
export function assertNextRevision(currentRevision: number, ifRevision: number | null, nextRevision: number) {
  if ((ifRevision ?? 0) !== currentRevision || nextRevision !== currentRevision + 1) {
    throw new RevisionConflictError(currentRevision)
  }
}
