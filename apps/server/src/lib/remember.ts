/** Returns a function that makes each value when it is first asked for, and then keeps it. A failure isn't kept. */
export function remember<Key, Value>(make: (key: Key) => Value): (key: Key) => Value {
  const made = new Map<Key, Value>()
  return (key) => {
    if (!made.has(key)) made.set(key, make(key))
    return made.get(key) as Value
  }
}

/** Returns a function that makes its value at the first call, and then keeps it. A failure isn't kept. */
export function once<Value>(make: () => Value): () => Value {
  const kept = remember((_: null) => make())
  return () => kept(null)
}
