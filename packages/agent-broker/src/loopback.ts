const LOOPBACK_NAMES = ['localhost', '127.0.0.1', '[::1]']

/** Says whether a URL's `hostname` is one of this computer's own names. Plain HTTP to it reaches no network. */
export function isLoopbackName(hostname: string): boolean {
  return LOOPBACK_NAMES.includes(hostname)
}
