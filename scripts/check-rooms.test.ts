import { expect, it } from 'vitest'
import { findBreaches } from './check-rooms.js'

const SCHEMA =
  'CREATE TABLE users (id TEXT) STRICT; CREATE TABLE v1_notes (id TEXT) STRICT; CREATE TABLE old_notes (id TEXT) STRICT'
const rooms = [
  { folder: 'packages/notes', imports: [], tables: [] },
  { folder: 'apps/server/src/database', imports: [], tables: [] },
  { folder: 'apps/server/src/notes', imports: ['packages/notes'], tables: ['v1_notes'] },
  { folder: 'apps/server/src/notes/old', imports: [], tables: ['old_notes'] },
  { folder: 'apps/server/src/users', imports: ['apps/server/src/notes'], tables: ['users'] },
]

function breachesOf(path: string, text: string) {
  const sources = new Map([
    ['apps/server/src/database/schema.ts', SCHEMA],
    [path, text],
  ])
  return findBreaches(rooms, sources, (name) => (name === '@here/notes' ? 'packages/notes/src/index.ts' : undefined))
}

it.each([
  ['a room that the table allows', 'users/a.ts', "import { note } from '../notes/note.ts'"],
  ['what lies inside its own folder', 'notes/a.ts', "export { old } from './old/note.ts'"],
  ['a package that the table allows', 'notes/a.ts', "import '@here/notes'"],
  ['a package of others', 'notes/a.ts', "import { test } from 'node:test'"],
  ['a style sheet', 'notes/a.ts', "import '../users/user.css'"],
  ['its own tables', 'users/a.ts', "query(db, 'SELECT id FROM users')"],
  ['what only a statement calls a table', 'users/a.ts', 'query(db, `WITH below AS (…) SELECT id FROM below`)'],
  ['every table where all are created', 'database/a.ts', "query(db, 'SELECT id FROM users')"],
  ['the tables of what lies inside its own folder', 'notes/a.ts', "query(db, 'SELECT id FROM old_notes')"],
])('lets a room use %s', (_what, path, text) => {
  expect(breachesOf(`apps/server/src/${path}`, text)).toEqual([])
})

it.each([
  ['a room that the table doesn’t allow', 'notes/a.ts', "import type { User } from '../users/user.ts'"],
  ['the room that it is a part of', 'notes/old/a.ts', "import { note } from '../note.ts'"],
  ['such a room when it is needed', 'notes/a.ts', "const { user } = await import('../users/user.ts')"],
  ['a package that the table doesn’t allow', 'users/a.ts', "export * from '@here/notes'"],
  ['another room’s table', 'notes/a.ts', 'query(db, `SELECT 1\n  FROM users`)'],
  ['a table of the room that it is a part of', 'notes/old/a.ts', "query(db, 'SELECT id FROM v1_notes')"],
  ['another room’s table by its name alone', 'users/a.ts', "for (const table of ['v1_notes']) clear(table)"],
  ['no room at all', '../a.ts', ''],
])('finds a file that uses %s', (_what, path, text) => {
  expect(breachesOf(`apps/server/src/${path}`.replace('src/../', ''), text)).toHaveLength(1)
})

it('finds a room that may use one below it', () => {
  expect(findBreaches(rooms.toReversed(), new Map(), () => undefined)).toEqual([
    "apps/server/src/users may use apps/server/src/notes, which isn't above it.",
    "apps/server/src/notes may use packages/notes, which isn't above it.",
  ])
})

it('finds a table that no room has', () => {
  const noOwners = rooms.map((room) => ({ ...room, tables: [] }))
  const sources = new Map([['apps/server/src/database/schema.ts', SCHEMA]])
  expect(findBreaches(noOwners, sources, () => undefined)).toEqual([
    'No room has the table users.',
    'No room has the table v1_notes.',
    'No room has the table old_notes.',
  ])
})
