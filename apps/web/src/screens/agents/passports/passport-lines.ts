/**
 * The lines of the passport editor: one for each collection of logins, and one for each login.
 *
 * A rule belongs to a login. The line of a collection shows what holds for all its logins, and changes them together.
 */
import { type PassportMode, type PassportRow, strictestMode } from '@orvane-tavra/passport-spec'
import { collectionKey, type DecryptedItem, type ItemPayload, listCollections, textOf } from '@orvane-tavra/web-core'
import type { PassportSource } from '@orvane-tavra/web-core/agent-console'

/** What holds for each login, by the key of its line. */
export type Modes = Readonly<Record<string, PassportMode>>

export interface CollectionLine extends Extract<PassportSource, { sourceType: 'collection' }> {
  key: string
  label: string
  logins: LoginLine[]
}

export interface LoginLine extends Extract<PassportSource, { sourceType: 'item' }> {
  key: string
  label: string
  payload: ItemPayload
  /** The name of its collection, or an empty text. */
  collection: string
}

export type PassportLine = CollectionLine | LoginLine

export function passportLines(logins: readonly DecryptedItem[]): PassportLine[] {
  const collections = listCollections(logins).map(
    ({ name }): CollectionLine => ({
      sourceType: 'collection',
      key: `collection:${name}`,
      collection: name,
      label: name,
      logins: [],
    }),
  )
  const byName = new Map(collections.map((line) => [collectionKey(line.collection), line]))
  const lines = logins.map(({ record, payload }): LoginLine => {
    const collection = byName.get(collectionKey(payload.collection))
    const label = textOf(payload.title) || 'Untitled login'
    const line = {
      sourceType: 'item',
      key: `item:${record.id}`,
      itemId: record.id,
      label,
      payload,
      collection: collection?.label ?? '',
    } as const
    collection?.logins.push(line)
    return line
  })
  return [...collections, ...lines]
}

const loginsOf = (line: PassportLine): readonly LoginLine[] => (line.sourceType === 'item' ? [line] : line.logins)

/** Returns what the saved rules say about each login. */
export function savedModes(lines: readonly PassportLine[], rows: readonly PassportRow[]): Modes {
  const saved = new Map(rows.map(({ targetType, targetId, mode }) => [`${targetType}:${targetId}`, mode]))
  const logins = lines.filter((line) => line.sourceType === 'item')
  return Object.fromEntries(logins.map(({ key }) => [key, saved.get(key) ?? 'never']))
}

/** Returns null for a collection whose logins differ. */
export function modeOfLine(line: PassportLine, modes: Modes): PassportMode | null {
  const found = new Set(loginsOf(line).map(({ key }) => modes[key] ?? 'never'))
  return found.size === 1 ? [...found][0]! : null
}

/** Returns the choices that one press on a line makes. */
export function pickedOnLine(line: PassportLine, mode: PassportMode): Modes {
  return Object.fromEntries(loginsOf(line).map(({ key }) => [key, mode]))
}

/** Drafts hold rules for collections too. Where such a rule and that of a login differ, the stricter one counts. */
export function modesOfDraft(lines: readonly PassportLine[], draft: Modes): Modes {
  const modes = lines.flatMap((line) => {
    const own = draft[line.key]
    return own ? loginsOf(line).map(({ key }): [string, PassportMode] => [key, own]) : []
  })
  const byLogin = Map.groupBy(modes, ([key]) => key)
  return Object.fromEntries(
    Array.from(byLogin, ([key, all]) => [key, strictestMode(all.map(([, mode]) => mode)) ?? 'never']),
  )
}
