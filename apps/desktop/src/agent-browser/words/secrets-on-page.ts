/**
 * Finds the keys, tokens and passwords that a page shows, so that the agent reads "[hidden]" in their place.
 *
 * Two things make a secret: its form, and what the page calls it. What has the form of a key is one where the words around it
 * speak of keys. Whatever stands right behind "Password:" is one in any form.
 *
 * Nothing here depends on what is in the vault, nor on whether two texts are the same: an agent could try its guesses on the
 * page, and the mark would tell which one is right. So once a page has named a key, all that has the form of one is hidden there,
 * but for what the page itself calls something else: an order, for example, or a commit.
 */
import {
  bare,
  credentialsIn,
  isKnownKey,
  isPhrase,
  isPhraseWord,
  type Key,
  keysIn,
  PHRASE_LENGTH,
  type Span,
} from './key-forms.ts'
import {
  isCode,
  isNamedSecret,
  isOfKeys,
  LONGEST_NAME,
  type Meaning,
  meaningOf,
  type PageText,
  secretsBehindNames,
} from './key-names.ts'

export const HIDDEN = '[hidden]'

/** How far words reach beyond their line. */
const REACH = 300

/** `place` is what title and address say of the whole page. */
export function secretsIn(texts: readonly PageText[], place: string) {
  const named = new Map<PageText, Span[]>()
  const others = new Set<string>()
  const meanings = new Map<PageText, Meaning | null>()
  const before: PageText[] = []
  let hasKeys = false
  /** The last text that isn't a secret itself, so that a key of several lines or fields has one name. */
  let lastName = ''
  let phrase: PageText[] = []
  let isInPrivateKey = false

  for (const text of texts) {
    for (const key of keysIn(text.text, text.kind === 'address')) {
      const meaning = meaningOfKey(text, key)
      if (meaning === 'other') others.add(key.key)
      else if (meaning) hasKeys = true
    }
    // Links name other pages.
    if (text.kind === 'link' || text.kind === 'address') continue
    isInPrivateKey ||= /-BEGIN [A-Z ]*PRIVATE KEY/.test(text.text)
    named.set(text, isInPrivateKey ? [whole(text)] : secretsByName(text))
    if (/-END [A-Z ]*PRIVATE KEY/.test(text.text)) isInPrivateKey = false
    before.push(text)
    if (/[\p{L}\p{N}]/u.test(text.text) && !isCode(bare(text.text))) lastName = text.text
    if (isPhraseWord(text.text)) phrase.push(text)
    else endPhrase()
  }
  endPhrase()

  function spansIn(text: string, byName: Span[], isAddress = false): Span[] {
    const isHidden = ({ key }: Key) => isKnownKey(key) || (hasKeys && !others.has(key))
    const secrets = byName.filter(({ start, end }) => !others.has(bare(text.slice(start, end))))
    const all = [...secrets, ...credentialsIn(text), ...keysIn(text, isAddress).filter(isHidden)]
    return all.sort((one, other) => one.start - other.start)
  }

  return {
    /** Returns one of the texts as the agent may read it. */
    textOf: (text: PageText) => without(text.text, spansIn(text.text, named.get(text) ?? [])),
    /** Returns what is hidden in one of the texts. */
    hiddenIn: (text: PageText) =>
      spansIn(text.text, named.get(text) ?? []).map(({ start, end }) => bare(text.text.slice(start, end))),
    /** Returns any other text without what has the form of a key. */
    hide: (text: string) => without(text, spansIn(text, [])),
    hideInAddress: (address: string) => without(address, spansIn(address, [], true)),
  }

  function meaningOfKey({ text, name, kind }: PageText, { start, end, key }: Key): Meaning | null {
    // "private-1c674a…", "sha512-9f86d…"
    const [beginning = ''] = /^[a-z][a-z\d]*(?=[_-])/i.exec(key) ?? []
    const inFront = `${text.slice(Math.max(0, start - LONGEST_NAME), start)} ${beginning}`
    const behind = text.slice(end, end + LONGEST_NAME).replace(/[()]/g, ' ')
    const own = meaningOfKeyName(inFront) ?? meaningOfKeyName(name) ?? meaningOf(behind)
    if (own || kind === 'address') return own
    if (isOfKeys(meaningOf(place))) return 'key'
    const last = before.at(-1)
    // The agent may have typed what stands in a field.
    const isOther = last && last.kind !== 'field' && last.kind !== 'written' && meaningOfText(last) === 'other'
    return isOther ? 'other' : meaningBefore()
  }

  function meaningOfText(text: PageText): Meaning | null {
    if (!meanings.has(text)) meanings.set(text, meaningOf(text.text))
    return meanings.get(text)!
  }

  /** Returns what the nearest texts say of keys. */
  function meaningBefore(end = before.length): Meaning | null {
    let seen = 0
    for (let at = end - 1; at >= 0 && seen < REACH; at--) {
      const meaning = meaningOfText(before[at]!)
      if (isOfKeys(meaning)) return meaning
      seen += before[at]!.text.length
    }
    return null
  }

  /** Returns what the page calls a secret, whatever its form. */
  function secretsByName(text: PageText): Span[] {
    const { kind, name } = text
    if (kind === 'field' && meaningOf(name) === 'secret') return [whole(text)]
    const inline = secretsBehindNames(text.text)
    if (inline.length > 0 || !['text', 'written', 'field'].includes(kind)) return inline
    if (isPhrase(text.text)) return meaningBefore() === 'secret' ? [whole(text)] : []
    // A sentence names nothing that comes after it.
    const label = name || (/[.!?][\s\0]*$/.test(lastName) ? '' : lastName)
    return isNamedSecret(text, label) ? [whole(text)] : []
  }

  /** Wallets show each word of their key by itself. */
  function endPhrase() {
    if (phrase.length >= PHRASE_LENGTH && meaningBefore(before.indexOf(phrase[0]!)) === 'secret') {
      for (const word of phrase) named.set(word, [whole(word)])
    }
    phrase = []
  }
}

/** Returns an address as the agent may read it, as far as the address itself says what stands in it. */
export function addressWithoutKeys(address: string): string {
  const path = URL.parse(address)?.pathname ?? ''
  return secretsIn([{ kind: 'address', text: path, name: '' }], '').hideInAddress(address)
}

/** "private_key_id" is the name of a key too. */
const meaningOfKeyName = (name: string) => meaningOf(name.replace(/(?:^|[\s\0_-])ids?\W*$/i, '')) ?? meaningOf(name)

const whole = ({ text }: PageText): Span => ({ start: 0, end: text.length })

function without(text: string, spans: Span[]): string {
  let rest = ''
  let at = 0
  for (const { start, end } of spans) {
    if (start >= at) rest += text.slice(at, start) + HIDDEN
    at = Math.max(at, end)
  }
  return rest + text.slice(at)
}
