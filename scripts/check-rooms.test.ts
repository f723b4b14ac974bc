/*
 * Runs `findBreaches` on projects of a single file that exist only in memory, so the paths and
 * imports in the cases need no files on disk. `breachesOf` pairs one path and text with a small
 * table of rooms, and the cases compare or count the sentences that come back. The last test alone
 * uses the real table, which it holds against the tables of a database.
 */
import { expect, it } from 'vitest'
import { CiphertextStore } from '../apps/server/src/store/ciphertext-store.ts'
import { findBreaches } from './check-rooms.js'
import { rooms as realRooms } from './rooms.js'

/**
 * The order counts: a room listed above one that it imports would add a sentence to every result,
 * and the cases that expect none would fail.
 */
const rooms = [
  { folder: 'packages/notes', imports: [], tables: [] },
  { folder: 'apps/server/src/database', imports: [], tables: [] },
  { folder: 'apps/server/src/notes', imports: ['packages/notes'], tables: ['v1_notes'] },
  { folder: 'apps/server/src/notes/old', imports: [], tables: ['old_notes'] },
  { folder: 'apps/server/src/users', imports: ['apps/server/src/notes'], tables: ['users'] },
  { folder: 'apps/server/src/*', imports: [], tables: [] },
]

function breachesOf(path: string, text: string) {
  // Other package names lead to no file, so an import such as `node:test` is passed over.
  return findBreaches(rooms, new Map([[path, text]]), (name) =>
    name === '@here/notes' ? 'packages/notes/src/index.ts' : undefined,
  )
}

it.each([
  ['a room that the table allows', 'users/a.ts', "import { note } from '../notes/note.ts'"],
  ['what lies inside its own folder', 'notes/a.ts', "export { old } from './old/note.ts'"],
  ['a package that the table allows', 'notes/a.ts', "import '@here/notes'"],
  ['a package of others', 'notes/a.ts', "import { test } from 'node:test'"],
  ['a style sheet', 'notes/a.ts', "import '../users/user.css'"],
  ['its own tables', 'users/a.ts', "query(db, 'SELECT id FROM users')"],
  ['what only a statement calls a table', 'users/a.ts', 'query(db, `WITH below AS (…) SELECT id FROM below`)'],
  ['every room inside its folder', 'a.ts', "import { user } from './users/user.ts'"],
  ['every table where all are created', 'database/a.ts', "query(db, 'SELECT id FROM users')"],
  ['the tables of what lies inside its own folder', 'notes/a.ts', "query(db, 'SELECT id FROM old_notes')"],
])('lets a room use %s', (_what, path, text) => {
  expect(breachesOf(`apps/server/src/${path}`, text)).toEqual([])
})

// Leave to import a room doesn't extend to its tables: `users` may import `notes`, yet naming
// `v1_notes` is a breach. That name is found in bare quotes only because it contains an
// underscore.
it.each([
  ['a room that the table doesn’t allow', 'notes/a.ts', "import type { User } from '../users/user.ts'"],
  ['the room that it is a part of', 'notes/old/a.ts', "import { note } from '../note.ts'"],
  ['such a room when it is needed', 'notes/a.ts', "const { user } = await import('../users/user.ts')"],
  ['a package that the table doesn’t allow', 'users/a.ts', "export * from '@here/notes'"],
  ['another room’s table', 'notes/a.ts', 'query(db, `SELECT 1\n  FROM users`)'],
  ['a table of the room that it is a part of', 'notes/old/a.ts', "query(db, 'SELECT id FROM v1_notes')"],
  ['another room’s table by its name alone', 'users/a.ts', "for (const table of ['v1_notes']) clear(table)"],
])('finds a file that uses %s', (_what, path, text) => {
  expect(breachesOf(`apps/server/src/${path}`, text)).toHaveLength(1)
})

it.each(['apps/server/a.ts', 'apps/server/src/new/a.ts', 'packages/new/src/a.ts'])(
  'finds that %s is in no room',
  (path) => {
    expect(breachesOf(path, '')).toEqual([`${path} is in no room.`])
  },
)

it('finds a room that may use one below it', () => {
  // Without sources, only the order of the rooms is judged.
  expect(findBreaches(rooms.toReversed(), new Map(), () => undefined)).toEqual([
    "apps/server/src/users may use apps/server/src/notes, which isn't above it.",
    "apps/server/src/notes may use packages/notes, which isn't above it.",
  ])
})

it('each table of the database belongs to one room', () => {
  const { db } = new CiphertextStore()
  const tables = db.prepare("SELECT name FROM sqlite_schema WHERE type = 'table' AND name NOT LIKE 'sqlite_%'").all()
  // Sorted lists keep duplicates, so a table that two rooms claim fails here, as does one that no
  // room claims.
  expect(realRooms.flatMap((room) => room.tables).sort()).toEqual(tables.map(({ name }) => name).sort())
})
