/** Returns the members that have a value. Null and undefined are none. */
export function withoutAbsent<Members extends object>(members: Members): Members {
  return Object.fromEntries(Object.entries(members).filter(([, value]) => value != null)) as Members
}
