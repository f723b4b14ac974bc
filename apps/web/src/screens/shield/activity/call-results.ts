import type { Tone } from '../pieces/ShieldTag.tsx'

interface ResultLabel {
  tag: string
  tone: Tone
}

/** How each call ended. Newer desktop apps may have results that aren't here. */
// biome-ignore format: a table reads by its columns
const CALL_RESULT_LABELS: Readonly<Record<string, ResultLabel>> = {
  ok:              { tag: 'OK',                      tone: 'ok' },
  ok_once:         { tag: 'OK · ALLOWED ONCE',       tone: 'ok' },
  waiting:         { tag: 'WAITING FOR YOU',         tone: 'accent' },
  no_key:          { tag: 'NO KEY',                  tone: 'danger' },
  limit:           { tag: 'DAILY LIMIT REACHED',     tone: 'danger' },
  busy:            { tag: 'ASKED TO WAIT',           tone: 'neutral' },
  expired:         { tag: 'ACCESS ENDED',            tone: 'danger' },
  denied:          { tag: 'DENIED BY YOU',           tone: 'danger' },
  // Mostly because AI access was off: a locked desktop app can't be called at all.
  locked:          { tag: 'STOPPED',                 tone: 'neutral' },
  revoked:         { tag: 'REVOKED',                 tone: 'danger' },
  never:           { tag: 'NOT ALLOWED',             tone: 'danger' },
  blocked_flow:    { tag: 'BLOCKED: DESTINATION',    tone: 'danger' },
  access_off:      { tag: 'AI ACCESS OFF',           tone: 'neutral' },
  provider_error:  { tag: 'PROVIDER ERROR',          tone: 'danger' },
  not_sent:        { tag: 'NOT SENT',                tone: 'danger' },
  disk_full:       { tag: 'DISK FULL',               tone: 'danger' },
  unpriced:        { tag: "STOPPED: CAN'T PRICE",    tone: 'danger' },
  no_output_limit: { tag: 'STOPPED: NO REPLY LIMIT', tone: 'danger' },
}

const CALL_RESULT_REASONS: Readonly<Record<string, string>> = {
  limit: 'This app reached its daily cap.',
  busy: 'Others of its calls were still under way. Most apps try again by themselves.',
  no_key: "The key for it isn't in your vault any more. Pick another one in Keys.",
  // After a restart, the desktop app no longer knows that the disk was full.
  not_sent:
    "tavra couldn't read your vault, write to this computer's disk or reach the provider. Nothing was sent, so it cost nothing.",
  disk_full:
    "This computer's disk was full, so tavra couldn't keep its records. Nothing was sent, so it cost nothing. Free some space.",
  unpriced: "Tavra can't price this request yet, so it was stopped to keep your cap safe.",
  no_output_limit: "The app didn't say how long a reply it wants, so Tavra can't cap its cost.",
}

/** The tag of a result, and an explanation or an empty text. */
export const describeResult = (result: string): ResultLabel & { why: string } => ({
  ...(ownEntry(CALL_RESULT_LABELS, result) ?? { tag: 'REFUSED', tone: 'danger' }),
  why: ownEntry(CALL_RESULT_REASONS, result) ?? '',
})

/** A result can be any text, also the name of something that every object has. */
const ownEntry = <T>(table: Readonly<Record<string, T>>, name: string) =>
  Object.hasOwn(table, name) ? table[name] : undefined
