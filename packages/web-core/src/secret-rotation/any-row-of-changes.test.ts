/**
 * Somebody and their agent change the password of one website for months, on two devices that are often out of date. The
 * website takes some of the new passwords and refuses others. Sometimes the server's operator restores a backup. The number of
 * a run is the seed of its random choices.
 */
import { expect, it } from 'vitest'
import { type ItemPayload, stampPayload, textOf } from '../item-types/index.ts'
import { conflictCopyPayload, mergeConflictPayload, startingPicks } from '../sync-conflicts/index.ts'
import { applyAgentChange, applySecretChange, confirmSecretChange, previousSecrets } from './secret-change.ts'

/** Items by their ids. Each save makes a new payload, so a device whose payload is another one is out of date. */
type Items = Map<string, ItemPayload>

it('keeps the password that the website took last, whatever is changed, confirmed, merged or restored', () => {
  const happened = { conflictCopies: 0, merges: 0, confirmations: 0, restores: 0 }
  const runs = [...Array(300).keys()]
  expect(runs.filter((run) => !isAlwaysFound(run, happened))).toEqual([])
  for (const times of Object.values(happened)) expect(times).toBeGreaterThan(300)
})

function isAlwaysFound(run: number, happened: Record<string, number>): boolean {
  const random = randomNumbers(run)
  const chance = (share: number) => random() < share
  const oneOf = <T>(list: readonly T[]) => list[Math.floor(random() * list.length)]!

  const stored: Items = new Map([['bank', { type: 'login', title: 'Bank', password: 'password-0' }]])
  const devices: Items[] = [new Map(stored), new Map(stored)]
  let accepted = 'password-0'
  const isFoundIn = (items: Items) => [...items.values()].some((payload) => secretsOf(payload).includes(accepted))
  const backups: Items[] = []

  /** A device that still shows the password saves what it shows. Without such a device, the password is gone for good. */
  function restore(step: number) {
    const backup = oneOf(backups)
    const device = devices.find(isFoundIn)
    if (!device) return
    const known = [...device].filter(([id, payload]) => backup.get(id) !== payload)
    stored.clear()
    for (const [id, payload] of backup) stored.set(id, payload)
    for (const [id, payload] of known) {
      const edited = applySecretChange(payload, { ...payload, notes: `note ${step}` }, timeOf(step))
      const saved = stampPayload(edited, payload, timeOf(step))
      stored.set(`restored-${step}-${id}`, conflictCopyPayload(saved, id, timeOf(step), payload))
    }
    happened.restores!++
  }

  function act(device: Items, step: number) {
    if (chance(0.5)) {
      device.clear()
      for (const [id, payload] of stored) device.set(id, payload)
    }
    const [id, known] = oneOf([...device])
    const isNewest = stored.get(id) === known
    const now = timeOf(step)
    const save = (edited: ItemPayload) => {
      const saved = stampPayload(edited, known, now)
      if (isNewest) return stored.set(id, saved)
      happened.conflictCopies!++
      return stored.set(`copy-${step}`, conflictCopyPayload(saved, id, now, known))
    }

    const originalId = textOf(known.conflictOf)
    const original = device.get(originalId)
    if (original && isNewest && stored.get(originalId) === original && chance(0.6)) {
      const picks = chance(0.5) ? startingPicks(original, known) : { password: oneOf(['current', 'copy'] as const) }
      stored.set(originalId, stampPayload(mergeConflictPayload(original, known, picks, now), original, now))
      stored.delete(id)
      happened.merges!++
    } else if (isNewest && known.password === accepted && chance(0.5)) {
      save(confirmSecretChange(known, now))
      happened.confirmations!++
    } else if (chance(0.3)) {
      save(applySecretChange(known, { ...known, notes: `note ${step}` }, now))
    } else {
      // Websites refuse a password that they have had before. Whoever puts one back knows that the new one was refused.
      const isNew = chance(0.8)
      const password = isNew ? `password-${step}` : oneOf(secretsOf(known))
      if (isNewest && chance(0.3)) stored.set(id, applyAgentChange(known, { ...known, password }, now))
      else save(applySecretChange(known, { ...known, password }, now))
      if (isNew && chance(0.4)) accepted = password
    }
  }

  for (let step = 1; step <= 40; step++) {
    if (chance(0.1)) backups.push(new Map(stored))
    if (backups.length > 0 && chance(0.05)) restore(step)
    else act(oneOf(devices), step)
    if (!isFoundIn(stored)) return false
  }
  return true
}

const timeOf = (step: number) => new Date(Date.UTC(2026, 0, step))

const secretsOf = (payload: ItemPayload) => [
  textOf(payload.password),
  ...previousSecrets(payload).map(({ value }) => value),
]

/** Numbers from 0 to 1, the same for the same seed (the mulberry32 generator). */
function randomNumbers(seed: number) {
  let state = seed
  return () => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), state | 1)
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61)
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
}
