/*
 * Checks that a table whose check knows only two applications is rebuilt to accept 'kol', and that
 * nothing else is changed. Each test fills a database with SQL, runs the upgrade and then reads
 * rows and schema back. The cases cover a plain rebuild, two connections racing for it, a failure
 * halfway, and tables that need no rebuilding or aren't accepted.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { openDatabase } from '../open-database.ts'
import { upgradeAppCheckForKol } from './app-check-upgrade.ts'

/**
 * The check is spelt in lower case with uneven spaces, so a current table must be recognised
 * whatever its case and spacing.
 */
const CURRENT = `
  CREATE TABLE IF NOT EXISTS deletion_deliveries (
    operation_id TEXT NOT NULL,
    app          TEXT NOT NULL check(app in ('mirel' , 'tavra','kol')),
    note         TEXT,
    added        INTEGER,
    PRIMARY KEY (operation_id, app)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS idx_note ON deletion_deliveries (note);`

/** The table of an earlier release: other columns in another order, with an index and a trigger. */
const OLDER = `
  CREATE TABLE deletion_deliveries (
    note         TEXT,
    operation_id TEXT NOT NULL,
    app          TEXT NOT NULL CHECK (app IN ('mirel', 'tavra')),
    PRIMARY KEY (operation_id, app)
  ) STRICT;
  CREATE INDEX idx_note ON deletion_deliveries (note);
  CREATE TRIGGER keep_note AFTER DELETE ON deletion_deliveries BEGIN SELECT RAISE(ABORT, 'kept'); END;
  INSERT INTO deletion_deliveries VALUES ('one', 'op-1', 'mirel'), (NULL, 'op-1', 'tavra');`

/**
 * Comparing `rootpage` can reveal a table that was dropped and created again under the same name.
 * Automatic indexes have no SQL and are left out.
 */
const schema = (db: ReturnType<typeof openDatabase>) =>
  db.prepare('SELECT name, rootpage FROM sqlite_schema WHERE sql IS NOT NULL ORDER BY name').all()

describe('a table from before the third application', () => {
  it('is rebuilt with its rows, index and trigger', () => {
    const db = openDatabase()
    db.exec(OLDER)
    upgradeAppCheckForKol(db, 'deletion_deliveries', CURRENT)

    // The old table has `note` first and the new one `operation_id`, so a copy by position would
    // put 'one' into `operation_id`.
    expect(db.prepare('SELECT * FROM deletion_deliveries ORDER BY app').all()).toEqual([
      { operation_id: 'op-1', app: 'mirel', note: 'one', added: null },
      { operation_id: 'op-1', app: 'tavra', note: null, added: null },
    ])
    db.exec("INSERT INTO deletion_deliveries (operation_id, app) VALUES ('op-1', 'kol')")
    expect(schema(db).map(({ name }) => name)).toEqual(['deletion_deliveries', 'idx_note', 'keep_note'])
    expect(() => db.exec('DELETE FROM deletion_deliveries')).toThrow('kept')
  })

  it('is rebuilt once when two servers start together', () => {
    const directory = mkdtempSync(join(tmpdir(), 'upgrade-'))
    onTestFinished(() => rmSync(directory, { recursive: true }))
    const path = join(directory, 'vault.sqlite')
    const [first, second] = [openDatabase(path), openDatabase(path)]
    first.exec(`${OLDER} CREATE TABLE others (id TEXT) STRICT`)

    const exec = second.exec.bind(second)
    // Just before the second connection's first `exec`, the first one does the whole upgrade.
    // `exec` was bound beforehand, so calling it doesn't end up in the spy.
    vi.spyOn(second, 'exec').mockImplementationOnce((sql) => {
      upgradeAppCheckForKol(first, 'deletion_deliveries', CURRENT)
      first.exec('CREATE TRIGGER noted AFTER INSERT ON others BEGIN UPDATE deletion_deliveries SET added = 1; END')
      exec(sql)
    })
    upgradeAppCheckForKol(second, 'deletion_deliveries', CURRENT)
    second.exec("INSERT INTO others VALUES ('new')")
    expect(second.prepare('SELECT added FROM deletion_deliveries').all()).toEqual([{ added: 1 }, { added: 1 }])
    for (const db of [first, second]) db.close()
  })

  it('stays as it was when the rebuilding fails', () => {
    const db = openDatabase()
    db.exec(OLDER)
    // Without `note` the new table can be created, but copying the rows into it fails. By then the
    // old table is dropped, so only a rollback brings back its two rows.
    const narrower = CURRENT.replace('note         TEXT,', '').replace(/CREATE INDEX.*/, '')
    expect(() => upgradeAppCheckForKol(db, 'deletion_deliveries', narrower)).toThrow()
    expect(db.prepare('SELECT count(*) AS rows FROM deletion_deliveries').get()).toEqual({ rows: 2 })
    expect(schema(db)).toHaveLength(3)
  })
})

it('leaves a current table and a missing one alone, and touches no other', () => {
  const db = openDatabase()
  upgradeAppCheckForKol(db, 'deletion_deliveries', CURRENT)
  expect(schema(db)).toEqual([])

  db.exec(CURRENT)
  const before = schema(db)
  upgradeAppCheckForKol(db, 'deletion_deliveries', CURRENT)
  expect(schema(db)).toEqual(before)
  // The name is checked before the table is looked up: `accounts` doesn't exist here, and a
  // missing table alone wouldn't throw.
  expect(() => upgradeAppCheckForKol(db, 'accounts', CURRENT)).toThrow(new TypeError('unknown app table'))
})
