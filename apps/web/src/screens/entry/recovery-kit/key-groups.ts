/** The Recovery Key in groups of four symbols, as it is shown, written down and asked for. */

/** Which groups a person types back, counted from zero. */
export const GROUPS_TO_CONFIRM = [0, 3, 5, 7]

const GROUPS_IN_A_LINE = 4

export const groupsOf = (recoveryKey: string) => recoveryKey.split('-')

export function linesOf(recoveryKey: string): string[] {
  const groups = groupsOf(recoveryKey)
  const lines = []
  for (let start = 0; start < groups.length; start += GROUPS_IN_A_LINE) {
    lines.push(groups.slice(start, start + GROUPS_IN_A_LINE).join(' - '))
  }
  return lines
}

/** Returns which of the typed groups are right. Case doesn't matter, but the letter O in place of a zero is wrong. */
export function matchGroups(recoveryKey: string, typed: readonly string[]): boolean[] {
  const groups = groupsOf(recoveryKey)
  return GROUPS_TO_CONFIRM.map((group, field) => typed[field]?.trim().toUpperCase() === groups[group]?.toUpperCase())
}
