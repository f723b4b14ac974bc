/**
 * The lines of the passport editor: one for each collection of logins, and one for each login.
 *
 * A rule belongs to a login. The line of a collection shows what holds for all its logins, and changes them together. A
 * login may have no rule: then the access alone counts that the agent was given.
 */
import { type PassportMode, type PassportRow, strictestMode } from '@orvane-tavra/passport-spec'
import { collectionKey, type DecryptedItem, type ItemPayload, listCollections } from '@orvane-tavra/web-core'
import { itemNames, loginTitle, type PassportSource } from '@orvane-tavra/web-core/agent-console'

/** The rules of logins, by the keys of their lines. */
export type Modes = Readonly<Partial<Record<string, PassportMode>>>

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
  const names = itemNames(logins, loginTitle)
  const lines = logins.map(({ record, payload }): LoginLine => {
    const collection = byName.get(collectionKey(payload.collection))
    const line = {
      sourceType: 'item',
      key: `item:${record.id}`,
      itemId: record.id,
      label: names.get(record.id)!,
      payload,
      collection: collection?.label ?? '',
    } as const
    collection?.logins.push(line)
    return line
  })
  return [...collections, ...lines]
}

const loginsOf = (line: PassportLine): readonly LoginLine[] => (line.sourceType === 'item' ? [line] : line.logins)

/** Returns what the saved rules say about the listed logins. */
export function savedModes(lines: readonly PassportLine[], rows: readonly PassportRow[]): Modes {
  const saved = new Map(rows.map(({ targetType, targetId, mode }) => [`${targetType}:${targetId}`, mode]))
  return Object.fromEntries(lines.filter(({ key }) => saved.has(key)).map(({ key }) => [key, saved.get(key)]))
}

/** Returns null where there is no rule, and "mixed" for a collection whose logins differ. */
export function modeOfLine(line: PassportLine, modes: Modes): PassportMode | 'mixed' | null {
  const found = new Set(loginsOf(line).map(({ key }) => modes[key] ?? null))
  return found.size > 1 ? 'mixed' : [...found][0]!
}

/** Returns the choices that one press on a line makes. With null the logins have no rule any more. */
export function pickedOnLine(line: PassportLine, mode: PassportMode | null): Modes {
  return Object.fromEntries(loginsOf(line).map(({ key }) => [key, mode ?? undefined]))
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
