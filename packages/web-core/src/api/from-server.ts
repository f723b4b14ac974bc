/**
 * Throws unless an answer has the form in which the vault server gives it. A proxy may answer in its place, with a page
 * of its own. Such an answer must never pass for "there is none".
 */
export function assertFromServer(hasForm: boolean): asserts hasForm {
  if (!hasForm) throw new Error('The answer did not come from the vault server.')
}
