import { afterEach, beforeEach, expect, it } from 'vitest'
import { type Database, openDatabase } from '../database/open-database.ts'
import { query } from '../database/query.ts'
import { sha256Hex } from '../lib/tokens.ts'
import { createOneTimeCodes } from './one-time-codes.ts'

const MINUTE = 60_000
const GRANT = { client_id: 'client', nonce: null }

let db: Database
let now: number
beforeEach(() => {
  now = Date.UTC(2026, 0, 5)
  db = openDatabase()
  db.exec(`CREATE TABLE codes (
    code_hash TEXT PRIMARY KEY, client_id TEXT NOT NULL, nonce TEXT, expires_at INTEGER NOT NULL, used_at INTEGER) STRICT`)
})
afterEach(() => db.close())

function aServer() {
  const table = { table: 'codes', columns: ['client_id', 'nonce'], lifetimeMs: MINUTE } as const
  return createOneTimeCodes<typeof GRANT>(db, () => now, table)
}

it('a code stands for what it was issued for', () => {
  const codes = aServer()
  const code = codes.issue(GRANT)
  codes.issue({ ...GRANT, client_id: 'other' })
  expect(codes.find(code)).toMatchObject(GRANT)
  expect(codes.redeem(code)).toMatchObject({ ...GRANT, code_hash: sha256Hex(code) })
})

it('works once, also when two requests have found it at the same moment', () => {
  const [one, other] = [aServer(), aServer()]
  const code = one.issue(GRANT)
  expect([one.find(code), other.find(code)]).toEqual([expect.anything(), expect.anything()])
  expect([one.redeem(code), other.redeem(code)]).toEqual([expect.anything(), undefined])
  expect(one.find(code)).toBe(undefined)
})

it('works until its time is over', () => {
  const codes = aServer()
  const [early, late] = [codes.issue(GRANT), codes.issue(GRANT)]
  now += MINUTE - 1
  expect(codes.redeem(early)).toBeDefined()
  now += 1
  expect([codes.find(late), codes.redeem(late)]).toEqual([undefined, undefined])
})

it('ends what was issued for a code that comes a second time, and for no other', () => {
  const codes = aServer()
  const [code, late] = [codes.issue(GRANT), codes.issue(GRANT)]
  const ended: string[] = []
  const redeem = (asked: string) => codes.redeem(asked, (codeHash) => ended.push(codeHash))
  redeem(code)
  redeem('unknown')
  now += MINUTE
  redeem(late)
  expect(ended).toEqual([])
  redeem(code)
  expect(ended).toEqual([sha256Hex(code)])
})

it('can’t be read from the database', () => {
  const code = aServer().issue(GRANT)
  expect(code).toMatch(/^[\w-]{43}$/)
  expect(JSON.stringify(query(db, 'SELECT * FROM codes').all())).not.toContain(code)
})
