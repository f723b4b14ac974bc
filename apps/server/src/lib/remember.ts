/**
 * Returns a function that makes each value when it is first asked for, and then keeps it. A failure isn't kept. Of more
 * than `most` values, those that were made last are kept.
 */
export function remember<Key, Value>(make: (key: Key) => Value, most = Number.POSITIVE_INFINITY): (key: Key) => Value {
  const made = new Map<Key, Value>()
  return (key) => {
    if (!made.has(key)) {
      const value = make(key)
      const [oldest] = made.size >= most ? made.keys() : []
      if (oldest !== undefined) made.delete(oldest)
      made.set(key, value)
    }
    return made.get(key) as Value
  }
}

/** Returns a function that makes its value at the first call, and then keeps it. A failure isn't kept. */
export function once<Value>(make: () => Value): () => Value {
  const kept = remember((_: null) => make())
  return () => kept(null)
}
