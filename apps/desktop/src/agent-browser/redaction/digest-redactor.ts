/**
 * Hides the password that Tavra has typed into a page from everything that goes to the agent, without keeping it. Only one
 * that nobody can guess: for others, the mark would tell which guess is right.
 *
 * Of each password its length and a keyed digest are kept. A digest at every position of a page would hold up the whole app,
 * so a sum that moves along with the text is compared first, and a digest is made only where it fits. The sum's factor is
 * random, so no page can write a text that fits everywhere.
 */
import { createHmac, randomBytes, randomInt } from 'node:crypto'
import { isUnguessable } from './unguessable.ts'

const HIDDEN = '[hidden]'

const MAX_LENGTH = 512

interface Remembered {
  length: number
  sum: number
  /** What a character counts when it leaves the window. */
  weight: number
  digest: string
}

export type DigestRedactor = ReturnType<typeof createDigestRedactor>

export function createDigestRedactor() {
  const key = randomBytes(32)
  /** Odd, since an even one would forget the first characters. */
  const factor = randomInt(2 ** 16, 2 ** 31) | 1
  let entries: Remembered[] = []

  const digestOf = (text: string) => createHmac('sha256', key).update(text).digest('hex')
  /** Sums have 32 bits. */
  const push = (sum: number, code: number) => (Math.imul(sum, factor) + code) | 0

  function sumOf(text: string, from: number, to: number): number {
    let sum = 0
    for (let at = from; at < to; at++) sum = push(sum, text.charCodeAt(at))
    return sum
  }

  /** Returns where a password stands in a text, each time. */
  function placesOf(text: string, { length, sum: wanted, weight, digest }: Remembered) {
    const places: { start: number; end: number }[] = []
    if (text.length < length) return places
    let start = 0
    let sum = sumOf(text, 0, length)
    while (start + length <= text.length) {
      if (sum === wanted && digestOf(text.slice(start, start + length)) === digest) {
        places.push({ start, end: start + length })
      }
      const rest = sum - Math.imul(text.charCodeAt(start), weight)
      sum = push(rest, text.charCodeAt(start + length))
      start++
    }
    return places
  }

  return {
    add(password: string): void {
      const { length } = password
      if (length > MAX_LENGTH || !isUnguessable(password)) return
      const digest = digestOf(password)
      if (entries.some((entry) => entry.length === length && entry.digest === digest)) return
      let weight = 1
      for (let at = 1; at < length; at++) weight = push(weight, 0)
      entries.push({ length, sum: sumOf(password, 0, length), weight, digest })
    },
    clear(): void {
      entries = []
    },
    /** How long the longest password is. */
    get longest() {
      return Math.max(0, ...entries.map(({ length }) => length))
    },
    /** Returns the first `limit` characters. A password that goes on behind them is hidden too. */
    redact(text: string, limit = text.length): string {
      const found = entries.flatMap((entry) => placesOf(text, entry)).sort((one, other) => one.start - other.start)
      let redacted = ''
      let copied = 0
      for (const { start, end } of found) {
        if (start >= limit) break
        if (start >= copied) redacted += text.slice(copied, start) + HIDDEN
        copied = Math.max(copied, end)
      }
      return (redacted + text.slice(copied, limit)).slice(0, limit)
    },
  }
}

/**
 * Redacts every text in an answer. Its keys stay as they are. Where texts were cut, `whole` is the same answer in which they
 * go on: of half a password, nothing could be found.
 */
export function redactAnswer<Answer>(redactor: DigestRedactor, answer: Answer, whole = answer): Answer {
  if (typeof answer === 'string') return redactor.redact(whole as string, answer.length) as Answer
  if (typeof answer !== 'object' || answer === null) return answer
  const parts = Object.entries(answer).map(([name, part]) => [
    name,
    redactAnswer(redactor, part, whole[name as keyof Answer]),
  ])
  return (Array.isArray(answer) ? parts.map(([, part]) => part) : Object.fromEntries(parts)) as Answer
}
