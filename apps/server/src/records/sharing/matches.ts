/** True when the record has all of these values. */
export function matches<Entity extends object>(record: Entity | null | undefined, values: Partial<Entity>): boolean {
  return record != null && Object.entries(values).every(([name, value]) => record[name as keyof Entity] === value)
}
