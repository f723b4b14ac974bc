/** Ends an operation whose caller learns only that it was refused. */
export function refuseUnless(condition: unknown): asserts condition {
  if (!condition) throw new Error('Refused')
}
