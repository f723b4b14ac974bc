/**
 * What runs in the pages: it joins the world of the page's scripts with the one in which a bridge script runs.
 *
 * The worlds share nothing but the document. They get an element that stands nowhere in it, and pass each other text: one
 * writes a call into the element and raises an event there, the other writes the answer over it before the event ends.
 * Functions stay where they are and are called by number. A page that gets hold of the element can thus do no more than
 * call what it was given.
 *
 * Each function here is sent to the browser as text, so it may use only its arguments and what every page has.
 */
type Callable = (...args: unknown[]) => unknown

interface Kept {
  keep(value: Callable, isOnce?: boolean): number
  call(id: number, args: unknown[]): unknown
}

/** Turns values into what JSON can carry, and back. Without `kept`, functions and promises are refused. */
export function createPacking(kept?: Kept) {
  const refusal = () => new Error('An object could not be cloned.')

  function pack(value: unknown): unknown {
    if (value === undefined) return ['undefined']
    if (value === null || ['string', 'boolean'].includes(typeof value) || Number.isFinite(value)) return value
    if (Array.isArray(value)) return ['array', value.map(pack)]
    if (value instanceof Error) return ['error', value.message]
    if (typeof value === 'function' && kept) return ['function', kept.keep(value as Callable)]
    if (value instanceof Promise && kept) return ['promise', kept.keep(settler(value), true)]
    // Dates, maps and the like would arrive as empty objects.
    if (Object.prototype.toString.call(value) !== '[object Object]') throw refusal()
    return Object.fromEntries(Object.entries(value as object).map(([name, part]) => [name, pack(part)]))
  }

  function settler(promise: Promise<unknown>): Callable {
    return (settle) => {
      const tell = settle as Callable
      promise.then((value) => tell(true, value)).catch((error) => tell(false, error))
    }
  }

  function unpack(packed: unknown): unknown {
    if (typeof packed !== 'object' || packed === null) return packed
    if (!Array.isArray(packed)) {
      return Object.fromEntries(Object.entries(packed).map(([name, part]) => [name, unpack(part)]))
    }
    const [kind, content] = packed
    if (kind === 'array') return content.map(unpack)
    if (kind === 'error') return new Error(content)
    if (kind === 'function') return (...args: unknown[]) => kept?.call(content, args)
    if (kind === 'promise') {
      return new Promise((resolve, reject) => {
        const settle: Callable = (isFulfilled, value) => (isFulfilled ? resolve : reject)(value)
        kept?.keep(settle, true)
        kept?.call(content, [settle])
      })
    }
    return undefined
  }

  return { pack, unpack }
}

/** The part of a page that the code here uses. The program around it runs in Node, whose types know no page. */
interface Slate {
  textContent: string
  addEventListener(type: string, listener: () => void): void
  dispatchEvent(event: Event): boolean
}
declare const document: {
  createElement(name: string): Slate
  addEventListener(type: string, listener: (event: { relatedTarget: Slate }) => void, options: { once: true }): void
  dispatchEvent(event: Event): boolean
}
declare const MouseEvent: new (type: string, options: { relatedTarget: Slate }) => Event
declare const window: Record<string, unknown>
declare const top: unknown
type PageClass = Record<string, unknown> & { prototype: Record<string, unknown> }
declare const navigator: { userActivation: { isActive: boolean } }
declare const navigation: undefined | { addEventListener(type: 'navigate', listener: (event: Leaving) => void): void }
interface Leaving {
  destination: { url: string; sameDocument: boolean }
  downloadRequest: string | null
  preventDefault(): void
}

/** Returns the function that calls what the other world keeps. Number 0 is what each world offers from the start. */
export function joinWorlds(pack: typeof createPacking, slate: Slate, own: string, other: string, offered: Callable) {
  const kept = new Map<number, { value: Callable; isOnce: boolean }>([[0, { value: offered, isOnce: false }]])
  const numbers = new WeakMap<Callable, number>([[offered, 0]])
  let last = 0

  function keep(value: Callable, isOnce = false) {
    const known = numbers.get(value)
    if (known !== undefined) return known
    numbers.set(value, ++last)
    kept.set(last, { value, isOnce })
    return last
  }

  function call(id: number, args: unknown[]) {
    slate.textContent = JSON.stringify([id, packing.pack(args)])
    slate.dispatchEvent(new Event(other))
    const [isDone, result] = JSON.parse(slate.textContent)
    if (isDone) return packing.unpack(result)
    throw packing.unpack(result)
  }

  function answer(id: number, args: unknown[]) {
    const called = kept.get(id)
    if (called?.isOnce) kept.delete(id)
    return called?.value(...args)
  }

  const packing = pack({ keep, call })
  slate.addEventListener(own, () => {
    const [id, args] = JSON.parse(slate.textContent)
    let reply: unknown[]
    try {
      reply = [true, packing.pack(answer(id, packing.unpack(args) as unknown[]))]
    } catch (error) {
      reply = [false, packing.pack(error instanceof Error ? error : new Error(String(error)))]
    }
    slate.textContent = JSON.stringify(reply)
  })
  return (...args: unknown[]) => call(0, args)
}

/** Runs first in the world of the page, and waits there for the other world's element. */
export function openPageWorld(pack: typeof createPacking, join: typeof joinWorlds) {
  // As in the app, only the window's own page has a bridge, and not the frames in it.
  if (window !== top) return
  let ask: Callable

  function freeze(value: unknown) {
    if (Object(value) !== value) return value
    Object.values(value as object).forEach(freeze)
    return Object.freeze(value)
  }

  function expose(name: unknown, value: unknown) {
    Object.defineProperty(window, String(name), { value: freeze(value) })
  }

  document.addEventListener(
    'tavra-join',
    ({ relatedTarget }) => {
      ask = join(pack, relatedTarget, 'page', 'bridge', expose)
    },
    { once: true },
  )

  /** The browser refuses what the app hasn't allowed. So the app is asked before the browser is. */
  function askFirst(permission: string, owner: Record<string, unknown> | undefined, method: string) {
    const original = owner?.[method] as Callable | undefined
    if (!owner || !original) return
    owner[method] = async function (this: unknown, ...args: unknown[]) {
      const isCopy = method === 'writeText'
      // Unless a person has just pressed something, a page may copy only where it may read the clipboard too.
      const asked = isCopy && !navigator.userActivation.isActive ? 'clipboard-read' : permission
      await ask(asked, isCopy ? String(args[0]) : undefined)
      return original.apply(this, args)
    }
  }
  // A page without a secure address has none of these.
  const { Clipboard, Geolocation, MediaDevices, Notification } = window as Record<string, PageClass | undefined>
  askFirst('clipboard-sanitized-write', Clipboard?.prototype, 'writeText')
  askFirst('clipboard-read', Clipboard?.prototype, 'readText')
  askFirst('geolocation', Geolocation?.prototype, 'getCurrentPosition')
  askFirst('media', MediaDevices?.prototype, 'getUserMedia')
  askFirst('notifications', Notification, 'requestPermission')
}

type BridgeScript = (require: (name: string) => unknown, process: object, module: object, exports: object) => void

/** Runs the bridge script in its own world, with what Electron offers there. `post` takes messages to the program. */
export function openBridgeWorld(
  pack: typeof createPacking,
  join: typeof joinWorlds,
  process: { argv: string[]; platform: string },
  post: (text: string) => void,
  script: BridgeScript,
) {
  if (window !== top) return
  const { pack: packData, unpack } = pack()
  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>()
  const listeners = new Map<string, Callable[]>()
  let last = 0

  function call(kind: string, channel: string, args: unknown[]) {
    return new Promise((resolve, reject) => {
      post(JSON.stringify([kind, ++last, channel, packData(args)]))
      waiting.set(last, { resolve, reject })
    })
  }

  // Its functions aren't its own properties. So a page that gets the object, say from a careless callback, gets nothing.
  const ipcRenderer = Object.create({
    invoke: (channel: string, ...args: unknown[]) => call('invoke', channel, args),
    send: (channel: string, ...args: unknown[]) => post(JSON.stringify(['send', 0, channel, packData(args)])),
    on(channel: string, listener: Callable) {
      listeners.set(channel, [...(listeners.get(channel) ?? []), listener])
      return ipcRenderer
    },
    off(channel: string, listener: Callable) {
      const left = [...(listeners.get(channel) ?? [])]
      if (left.includes(listener)) left.splice(left.lastIndexOf(listener), 1)
      listeners.set(channel, left)
      return ipcRenderer
    },
    removeListener: (channel: string, listener: Callable) => ipcRenderer.off(channel, listener),
  })

  const receivers: Record<string, (...parts: never[]) => void> = {
    message(channel: string, args: unknown) {
      for (const listener of listeners.get(channel) ?? []) listener({}, ...(unpack(args) as unknown[]))
    },
    answer(id: number, error: string | null, result: unknown) {
      const caller = waiting.get(id)
      waiting.delete(id)
      if (error === null) caller?.resolve(unpack(result))
      else caller?.reject(new Error(error))
    },
  }
  // The program calls this by name. The page can't see what belongs to this world.
  window.tavraReceive = (text: string) => {
    const [kind, ...parts] = JSON.parse(text)
    receivers[kind]?.(...(parts as never[]))
  }

  // The program can stop only what goes through the network.
  navigation?.addEventListener('navigate', (event) => {
    const { destination, downloadRequest } = event
    if (!destination.sameDocument && downloadRequest === null && !/^https?:/.test(destination.url))
      event.preventDefault()
  })

  const slate = document.createElement('i')
  document.dispatchEvent(new MouseEvent('tavra-join', { relatedTarget: slate }))
  const ask: Callable = (permission, ...details) => call('permission', String(permission), details)
  const exposeInMainWorld = join(pack, slate, 'bridge', 'page', ask)

  const electron = { contextBridge: { exposeInMainWorld }, ipcRenderer }
  const module = { exports: {} }
  script(
    (name) => {
      if (name === 'electron') return electron
      throw new Error(`module not found: ${name}`)
    },
    process,
    module,
    module.exports,
  )
}
