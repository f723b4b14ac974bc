import type { CallPlace } from '../connections/calls-under-way.ts'
import type { CallParts } from './gateway-parts.ts'

export type CallTimer = ReturnType<typeof startCallTimer>

/** Ends a call when it takes too long, and at the latest when its connection or ticket expires. */
export function startCallTimer(
  { abort }: CallPlace,
  access: { expiresAt: number },
  { timeoutMs, clock }: Pick<CallParts, 'timeoutMs' | 'clock'>,
) {
  const start = () => setTimeout(abort, Math.max(1, Math.min(timeoutMs, access.expiresAt - clock()))).unref()
  let timer = start()
  return {
    /** For a call that has waited for others, perhaps for minutes: its answer needs all of its time. */
    restart() {
      clearTimeout(timer)
      timer = start()
    },
    stop: () => clearTimeout(timer),
  }
}
