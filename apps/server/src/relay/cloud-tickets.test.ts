/*
 * Runs the regular sweep on fake timers over a real store, to show that a failed sweep doesn't end
 * the later ones and that `stop` leaves no timer behind.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { CiphertextStore } from '../store/ciphertext-store.ts'
import { createCloudTickets } from './cloud-tickets.ts'

// The fakes have to be in place before `start` calls `setInterval`.
beforeEach(() => void vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] }))
afterEach(() => void vi.useRealTimers())

it('deletes expired routes until it is stopped, also after a failure', () => {
  const store = new CiphertextStore()
  store.db.exec(`
    INSERT INTO accounts (id, email, password_record, created_at, credentials_updated_at) VALUES ('ada', '', '', 0, 0);
    INSERT INTO relay_routes VALUES ('old', 'a', 'ada', 0, 1, NULL), ('new', 'b', 'ada', 0, 3, NULL);
    CREATE TRIGGER busy BEFORE DELETE ON relay_routes BEGIN SELECT RAISE(ABORT, 'busy'); END`)
  const routes = () => store.db.prepare('SELECT route_id FROM relay_routes').all()
  // The clock stands at 2, so the route that ends at 1 has expired and the one that ends at 3 has
  // not.
  const tickets = createCloudTickets({ db: store.db, now: () => 2, cleanupMs: 1000 })
  tickets.start()
  vi.advanceTimersByTime(1000)
  expect(routes()).toHaveLength(2)
  store.db.exec('DROP TRIGGER busy')
  vi.advanceTimersByTime(1000)
  expect(routes()).toEqual([{ route_id: 'new' }])
  tickets.stop()
  expect(vi.getTimerCount()).toBe(0)
})
