/** The switch by which the owner keeps every AI app out for a while. Their connections stay. */
import type { KeepOff } from '@orvane-tavra/desktop-bridge'

interface AccessSwitchOptions {
  clock(): number
  /** Pauses the gateway of the vault that is in use, or lets it go on. */
  setPaused(isPaused: boolean): void
}

const A_MINUTE_MS = 60_000
const AN_HOUR_MS = 60 * A_MINUTE_MS

export type AccessSwitch = ReturnType<typeof createAccessSwitch>

export function createAccessSwitch({ clock, setPaused }: AccessSwitchOptions) {
  let off: { keepOff: KeepOff; since: number } | null = null
  let timers: NodeJS.Timeout[] = []

  /** Forgets that access is off. The gateway isn't touched. */
  function forget() {
    for (const timer of timers) clearInterval(timer)
    timers = []
    off = null
  }

  function turnOn() {
    forget()
    setPaused(false)
  }

  /** Ends the calls that are under way, too. */
  function turnOff(keepOff: unknown) {
    forget()
    setPaused(true)
    const now = clock()
    off = { keepOff: keepOff === 'hour' || keepOff === 'morning' ? keepOff : 'manual', since: now }
    if (off.keepOff === 'manual') return

    const until = off.keepOff === 'hour' ? now + AN_HOUR_MS : nextMorning(now)
    const onceOver = () => {
      if (clock() >= until) turnOn()
    }
    // A timer stands still while the computer sleeps, so the clock is looked at, too.
    timers = [setTimeout(turnOn, until - now), setInterval(onceOver, A_MINUTE_MS)]
    for (const timer of timers) timer.unref()
  }

  return {
    turnOn,
    turnOff,
    forget,
    /** Null while access is on. */
    get off() {
      return off
    },
  }
}

/** Returns when it's eight o'clock again here. */
function nextMorning(now: number): number {
  const morning = new Date(now)
  morning.setHours(8, 0, 0, 0)
  if (morning.getTime() <= now) morning.setDate(morning.getDate() + 1)
  return morning.getTime()
}
