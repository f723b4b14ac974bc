/**
 * Holds the code to the table in `rooms.js`: no file imports from a room that its own room may not use, and no file's SQL
 * names a table of another room. Tests may use everything.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join, posix } from 'node:path'
import { rooms } from './rooms.js'
import { fail, ROOT } from './setup.js'

/** @import { Room } from './rooms.js' */

/** The room that creates every table, so that each database gets them in one order. */
const SCHEMA = 'apps/server/src/database'

const IMPORT = /\b(?:from|import)\s*\(?\s*['"]([^'"]+)['"]/g
/** In SQL, or alone in quotes where a statement is put together from names. */
const NAMED_TABLE = /\b(?:FROM|JOIN|INTO|UPDATE)\s+([a-z]\w*)|['"]([a-z]\w*_\w+)['"]/g

/** Ends the process when the project breaks the table. */
export function checkRooms() {
  const sources = new Map(sourceFiles().map((path) => [path, readFileSync(join(ROOT, path), 'utf8')]))
  const breaches = findBreaches(rooms, sources, packageFiles())
  if (breaches.length > 0) fail(`${breaches.join('\n')}\nscripts/rooms.js says what each room may use.`)
}

function sourceFiles() {
  const files = ['apps', 'packages'].flatMap((folder) =>
    readdirSync(join(ROOT, folder), { recursive: true, encoding: 'utf8' }).map((path) => `${folder}/${path}`),
  )
  const isSkipped = /(^|\/)(node_modules|dist|test)\/|\.(test|config|d)\.tsx?$/
  return files.filter((path) => /\.tsx?$/.test(path) && !isSkipped.test(path))
}

/** @param {string} folder */
function foldersIn(folder) {
  return readdirSync(join(ROOT, folder)).map((name) => `${folder}/${name}`)
}

/** Returns the function that finds the file of ours that an import by a package's name leads to. */
function packageFiles() {
  const files = new Map()
  for (const folder of ['apps', 'packages'].flatMap(foldersIn)) {
    const file = join(ROOT, folder, 'package.json')
    const { name, exports = {} } = existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : {}
    for (const [entry, target] of Object.entries(exports)) {
      files.set(posix.join(name, entry), posix.join(folder, target.default ?? target))
    }
  }
  /** @param {string} name */
  return (name) => files.get(name)
}

/**
 * Returns a sentence for each place that breaks the table.
 * @param {readonly Room[]} rooms
 * @param {ReadonlyMap<string, string>} sources The texts of the files by their paths from the root.
 * @param {(name: string) => string | undefined} fileOfPackage Returns the file of ours that a package's name stands for.
 */
export function findBreaches(rooms, sources, fileOfPackage) {
  const deepestFirst = rooms.toSorted((one, other) => other.folder.length - one.folder.length)
  /** @param {string} path */
  const roomOf = (path) => deepestFirst.find(({ folder }) => holds(folder, path))
  const ownerOf = new Map(rooms.flatMap(({ folder, tables }) => tables.map((table) => [table, folder])))

  const breaches = []
  const known = new Set()
  for (const { folder, imports } of rooms) {
    for (const other of imports)
      if (!known.has(other)) breaches.push(`${folder} may use ${other}, which isn't above it.`)
    known.add(folder)
  }
  for (const [path, text] of sources) {
    const room = roomOf(path)
    if (!room) {
      breaches.push(`${path} is in no room.`)
      continue
    }
    const { folder, imports } = room
    /** @param {string} other */
    const isOwn = (other) => other === folder || other.startsWith(`${folder.replace(/\/\*$/, '')}/`)
    for (const name of namesIn(text, IMPORT)) {
      if (name.endsWith('.css')) continue
      const file = name.startsWith('.') ? posix.join(posix.dirname(path), name) : fileOfPackage(name)
      const other = file && roomOf(file)?.folder
      if (other && !isOwn(other) && !imports.includes(other)) {
        breaches.push(`${path} imports ${name}, but ${folder} may not use ${other}.`)
      }
    }
    if (folder === SCHEMA) continue
    for (const table of namesIn(text, NAMED_TABLE)) {
      const owner = ownerOf.get(table)
      if (owner && !isOwn(owner)) breaches.push(`${path} names the table ${table}, which belongs to ${owner}.`)
    }
  }
  return breaches
}

/**
 * Whether a room with this folder holds the file, unless a deeper room does.
 * @param {string} folder
 * @param {string} path
 */
function holds(folder, path) {
  return folder.endsWith('/*') ? `${posix.dirname(path)}/*` === folder : path.startsWith(`${folder}/`)
}

/**
 * @param {string} text
 * @param {RegExp} pattern
 */
function namesIn(text, pattern) {
  return new Set([...text.matchAll(pattern)].map(([, ...groups]) => groups.find(Boolean) ?? ''))
}
