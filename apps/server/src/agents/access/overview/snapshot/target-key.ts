/** By this text targets are looked up: an item and a vault may have the same id. */
export function targetKey({ type, id }: { type: string; id: string }): string {
  return `${type}:${id}`
}
