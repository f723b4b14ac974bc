/**
 * Hides what Tavra has typed into pages from everything that goes to the agent, without keeping it.
 *
 * Of each value its length and a keyed digest are kept. A digest at every position of a page would hold up the whole app,
 * so a sum that moves along with the text is compared first, and a digest is made only where it fits. The sum's factor is
 * random, so no page can write a text that fits everywhere.
 */
import { createHmac, randomBytes, randomInt } from 'node:crypto'

export const HIDDEN = '[hidden]'

const MIN_LENGTH = 6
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

  function hide(text: string, { length, sum: wanted, weight, digest }: Remembered): string {
    if (text.length < length) return text
    let redacted = ''
    let copied = 0
    let start = 0
    let sum = sumOf(text, 0, length)
    while (start + length <= text.length) {
      if (sum === wanted && digestOf(text.slice(start, start + length)) === digest) {
        redacted += text.slice(copied, start) + HIDDEN
        start += length
        copied = start
        sum = sumOf(text, start, Math.min(start + length, text.length))
      } else {
        const rest = sum - Math.imul(text.charCodeAt(start), weight)
        sum = push(rest, text.charCodeAt(start + length))
        start++
      }
    }
    return redacted + text.slice(copied)
  }

  return {
    /** Values that are too short would be found in every text, and are ignored. */
    add(value: unknown): void {
      if (typeof value !== 'string' || value.length < MIN_LENGTH || value.length > MAX_LENGTH) return
      const { length } = value
      const digest = digestOf(value)
      if (entries.some((entry) => entry.length === length && entry.digest === digest)) return
      let weight = 1
      for (let at = 1; at < length; at++) weight = push(weight, 0)
      entries.push({ length, sum: sumOf(value, 0, length), weight, digest })
    },
    clear(): void {
      entries = []
    },
    get size() {
      return entries.length
    },
    redact: <Text>(text: Text): Text | string => (typeof text === 'string' ? entries.reduce<string>(hide, text) : text),
  }
}

/** Redacts every text in an answer. Its keys stay as they are. */
export function redactAnswer<Answer>(redactor: DigestRedactor, answer: Answer): Answer {
  if (Array.isArray(answer)) return answer.map((part) => redactAnswer(redactor, part)) as Answer
  if (typeof answer !== 'object' || answer === null) return redactor.redact(answer) as Answer
  return Object.fromEntries(
    Object.entries(answer).map(([name, part]) => [name, redactAnswer(redactor, part)]),
  ) as Answer
}
