/** Whether the server refused a write because the record has moved on since the device read it. */
export function isRevisionConflict(error: unknown): boolean {
  const { status, code } = Object(error)
  return status === 409 || code === 'revision_conflict'
}
