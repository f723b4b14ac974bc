/** What of an export doesn't get into the vault. People delete the export afterwards, so nothing may be missing unsaid. */
import { textOf } from '../item-types/index.ts'

/**
 * Called with the name of a column or field each time that an item is imported without its content. `isBookkeeping` is true
 * for what the other manager notes for itself: the entry's id, and when it was made, changed or used.
 */
export type OnLeftOut = (name: string, isBookkeeping: boolean) => void

/** Fields that most managers write for every item, and what they write where nothing is set. */
const FLAGS = ['favorite', 'favourite', 'fav', 'archived', 'reprompt', 'icon']
const NOT_SET = ['0', 'false', 'no']

// biome-ignore format: a list of words
const OWN_TIMES = [
  'created', 'createdat', 'createtime', 'creationdate', 'creationtime', 'datecreated', 'timecreated',
  'modified', 'modifiedat', 'modifytime', 'lastmodified', 'lastmodificationtime', 'datemodified', 'timemodified',
  'updated', 'updatedat', 'lastupdated', 'dateupdated', 'revisiondate', 'timepasswordchanged',
  'lastused', 'lastusedat', 'timelastused', 'lastaccesstime',
]

/** Reports each field of an entry that isn't empty, unless `isKept` says that the item has its text. */
export function reportLeftOut(
  entry: Iterable<[string, unknown]>,
  isKept: (name: string, text: string) => boolean,
  onLeftOut: OnLeftOut,
): void {
  for (const [name, value] of entry) {
    const text = textOf(value).trim()
    if (!isEmpty(name, value, text) && !isKept(name, text))
      onLeftOut(name, isOwnId(name, text) || isOwnTime(name, text))
  }
}

function isEmpty(name: string, value: unknown, text: string): boolean {
  if (value === false || ['', '[]', '{}'].includes(text)) return true
  return FLAGS.includes(name.toLowerCase()) && NOT_SET.includes(text.toLowerCase())
}

function isOwnId(name: string, text: string): boolean {
  return ['guid', 'uuid'].includes(name.toLowerCase()) && /^\{?[\da-f-]+\}?$/i.test(text)
}

function isOwnTime(name: string, text: string): boolean {
  return OWN_TIMES.includes(name.toLowerCase().replace(/[^a-z]/g, '')) && /^[\d\s:.,/+TZ-]+([ap]m)?$/i.test(text)
}
