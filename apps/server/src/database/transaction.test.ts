/*
 * Checks which writes survive when work in a transaction succeeds, throws, or is nested in other
 * work. Each test starts with an open database and an empty table `words`, and the rows left in it
 * show what was kept. `isTransaction` shows whether a failure has left a transaction open.
 */
import { beforeEach, describe, expect, it } from 'vitest'
import { type Database, openDatabase } from './open-database.ts'
import { query } from './query.ts'
import { databaseErrorName, isBusy } from './sqlite-errors.ts'
import { immediate, immediateKeeping, joinOrBegin, savepoint } from './transaction.ts'

let db: Database
const words = () =>
  query<{ word: string }>(db, 'SELECT word FROM words ORDER BY word')
    .all()
    .map((row) => row.word)
const write = (word: string) => query(db, 'INSERT INTO words VALUES (?)').run(word)
/**
 * Returns work that writes before it throws, so the row 'kept?' tells whether the writes of failed
 * work were committed or undone.
 */
const refuse = (message: string) => () => {
  write('kept?')
  throw new Error(message)
}

beforeEach(() => {
  db = openDatabase()
  db.exec('CREATE TABLE words (word TEXT PRIMARY KEY) STRICT')
})

describe('a transaction', () => {
  it('keeps all of its writes or none', () => {
    immediate(db, () => write('one'))
    expect(() => immediate(db, refuse('stop'))).toThrow('stop')
    expect(words()).toEqual(['one'])
    expect(db.isTransaction).toBe(false)
  })

  it('commits a refusal that must leave its record, and raises it', () => {
    const isRefusal = (error: unknown) => (error as Error).message === 'refused'
    expect(() => immediateKeeping(db, isRefusal, refuse('refused'))).toThrow('refused')
    expect(words()).toEqual(['kept?'])
    expect(() => immediateKeeping(db, isRefusal, refuse('fault'))).toThrow()
    expect(words()).toEqual(['kept?'])
  })

  it('ends even when the writes of a refusal cannot be committed', () => {
    // A deferred foreign key is checked only at COMMIT. The insert therefore succeeds, and it is
    // the commit of the refusal that fails; its error replaces 'refused'.
    db.exec('CREATE TABLE letters (word TEXT REFERENCES words DEFERRABLE INITIALLY DEFERRED) STRICT')
    const refuseWithoutWord = () => {
      db.exec("INSERT INTO letters VALUES ('missing')")
      throw new Error('refused')
    }
    expect(() => immediateKeeping(db, () => true, refuseWithoutWord)).toThrow('FOREIGN KEY')
    expect(db.isTransaction).toBe(false)
  })

  it('takes in later work while it is open, and a single step of it can fail alone', () => {
    immediate(db, () => {
      joinOrBegin(db, () => write('joined'))
      // The error is caught inside the transaction, so only the savepoint's row is undone and
      // 'after' can still be written.
      expect(() => savepoint(db, refuse('step'))).toThrow('step')
      write('after')
    })
    expect(words()).toEqual(['after', 'joined'])
    // Joined work has no savepoint of its own, so its error ends the whole outer transaction.
    expect(() => immediate(db, () => joinOrBegin(db, refuse('all')))).toThrow('all')
    expect(words()).toEqual(['after', 'joined'])
  })

  it('refuses work that is not finished when it returns', () => {
    // An async function runs up to its first `await` at once, so 'late' is already written when
    // the promise is refused. The rollback removes it.
    expect(() => immediate(db, async () => write('late'))).toThrow('must finish synchronously')
    expect(words()).toEqual([])
  })

  it('raises the first error when SQLite has rolled back by itself', () => {
    const rolledBack = () => {
      write('one')
      db.exec('INSERT OR ROLLBACK INTO words VALUES (NULL), (NULL)')
      db.exec("INSERT OR ROLLBACK INTO words VALUES ('one')")
    }
    let failure: unknown
    try {
      immediate(db, rolledBack)
    } catch (error) {
      failure = error
    }
    // A second ROLLBACK with no transaction open would raise an error of its own and hide the
    // constraint failure. `immediate` avoids that by asking `isTransaction` first.
    expect(databaseErrorName(failure)).toBe('SQLITE_CONSTRAINT')
    expect(isBusy(failure)).toBe(false)
  })
})
