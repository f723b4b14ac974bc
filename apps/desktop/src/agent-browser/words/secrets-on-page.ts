/**
 * Finds the keys, tokens and passwords that a page shows, so that the agent reads "[hidden]" in their place.
 *
 * Two things make a secret: its form, and what the page calls it. What has the form of a key is one where the words around it
 * speak of keys. Whatever stands right behind "Password:" is one in any form.
 *
 * Nothing here depends on what is in the vault, nor on whether two texts are the same: an agent could try its guesses on the
 * page, and the mark would tell which one is right. So once a page has named a key, all that has the form of one is hidden there,
 * but for what the page itself calls something else: an order, for example, or a commit. Below a heading that names keys not
 * even that counts, since anybody can call a key so. The same holds in a language of which these lists know no words.
 */
import {
  bare,
  codesIn,
  credentialsIn,
  isInGroups,
  isKnownKey,
  isPhrase,
  isPhraseWord,
  isRandom,
  type Key,
  keysIn,
  PHRASE_LENGTH,
  type Span,
} from './key-forms.ts'
import {
  isAboutKeys,
  isCode,
  isNamedSecret,
  isOfKeys,
  LONGEST_NAME,
  type Meaning,
  meaningOf,
  type PageText,
  secretsBehindNames,
  wordsOf,
} from './key-names.ts'

export const HIDDEN = '[hidden]'

/** How far words reach beyond their line. */
const REACH = 300
/** Among so many texts, buttons and hints included, stands the label below a value, and the next value. */
const REACH_BEHIND = 6
const LONGEST_LABEL = 40

/** Those in which the lists of words know keys as well as orders and the like. */
const KNOWN_LANGUAGES = /^(?:en|de|fr|es|it|pt|nl|sv|da|n[bno]|fi|pl|cs|sk|hu|ro|tr|ru|uk|bg|el|ja|zh|ko|ar|he)\b/i

/** `place` is what title and address say of the whole page, and `language` is the one that it says to be in. */
export function secretsIn(texts: readonly PageText[], place: string, language = '') {
  const named = new Map<PageText, Span[]>()
  const others = new Set<string>()
  const meanings = new Map<PageText, Meaning | null>()
  const before: PageText[] = []
  let hasKeys = language !== '' && !KNOWN_LANGUAGES.test(language)
  /** Whether the title or a heading names keys. */
  let isForKeys = namesKeys(place)
  /** The last text that isn't a secret itself, so that a key of several lines or fields has one name. */
  let lastName = ''
  let phrase: PageText[] = []
  let isInPrivateKey = false

  for (const [at, text] of texts.entries()) {
    const isAddress = text.kind === 'address'
    if (text.kind === 'heading') isForKeys ||= namesKeys(text.text)
    const labelBehind = labelAfter(at)
    for (const key of keysIn(text.text, isAddress)) {
      const meaning = meaningOfKey(text, key, labelBehind)
      if (meaning === 'other') others.add(key.key)
      else if (meaning) hasKeys = true
    }
    const codes = codesIn(text.text, isAddress).filter((code) => isOfKeys(meaningOfCode(text, code, labelBehind)))
    named.set(text, codes)
    // Links name other pages.
    if (text.kind === 'link' || isAddress) continue
    isInPrivateKey ||= /-BEGIN [A-Z ]*PRIVATE KEY/.test(text.text)
    named.set(text, isInPrivateKey ? [whole(text)] : [...codes, ...secretsByName(text)])
    if (/-END [A-Z ]*PRIVATE KEY/.test(text.text)) isInPrivateKey = false
    before.push(text)
    if (!isTyped(text) && /[\p{L}\p{N}]/u.test(text.text) && !isCode(bare(text.text))) lastName = text.text
    if (isPhraseWord(text.text)) phrase.push(text)
    else endPhrase()
  }
  endPhrase()

  function spansIn(text: string, byName: Span[], isAddress = false): Span[] {
    const isHidden = ({ key, isInPath }: Key) =>
      isKnownKey(key) || ((hasKeys || (isRandom(key) && !isInPath)) && !others.has(key))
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
    hide: (text: string) => without(text, spansIn(text, isForKeys ? codesIn(text) : [])),
    hideInAddress: (address: string) =>
      without(address, spansIn(address, isForKeys ? codesIn(address, true) : [], true)),
  }

  /** Returns what a text is called that stands behind a value, as on cards: "h7Gk29Lq", and below it "API key". */
  function labelAfter(at: number): Meaning | null {
    const behind = texts.slice(at + 1, at + 1 + REACH_BEHIND).filter(({ kind }) => kind === 'text')
    const [label, next] = behind
    // That one has a value of its own behind it.
    const isTaken = next && (keysIn(next.text).length > 0 || isCode(bare(next.text)))
    return label && !isTaken && label.text.length <= LONGEST_LABEL ? meaningOfText(label) : null
  }

  function meaningOfCode(text: PageText, code: Key, labelBehind: Meaning | null): Meaning | null {
    return meaningOfKey(text, code, labelBehind) ?? (isForKeys ? 'key' : null)
  }

  function meaningOfKey(text: PageText, key: Key, labelBehind: Meaning | null): Meaning | null {
    const meaning = meaningByWords(text, key, labelBehind)
    // Who makes a key can name it after an order.
    return meaning === 'other' && isForKeys && !isSaidByItself(text, key) ? 'key' : meaning
  }

  function meaningByWords(
    { text, name, kind }: PageText,
    { start, end, key }: Key,
    labelBehind: Meaning | null,
  ): Meaning | null {
    // "private-1c674a…", "sha512-9f86d…"
    const [beginning = ''] = /^[a-z][a-z\d]*(?=[_-])/i.exec(key) ?? []
    const inFront = `${text.slice(Math.max(0, start - LONGEST_NAME), start)} ${beginning}`
    const behind = text.slice(end, end + LONGEST_NAME).replace(/[()]/g, ' ')
    const own = meaningOfKeyName(inFront) ?? meaningOfKeyName(name) ?? meaningOf(behind)
    if (own || kind === 'address') return own
    if (isOfKeys(meaningOf(place))) return 'key'
    if (labelBehind === 'secret') return 'key'
    const last = before.at(-1)
    const isOther = last && !isTyped(last) && meaningOfText(last) === 'other'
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
    // People copy such ones by hand: "wqzn-ktrb-yxcf-mplh".
    if (isForKeys && !name && isInGroups(bare(text.text)) && !/\s/.test(bare(text.text))) return [whole(text)]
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

/** A longer title only speaks about them, as that of an article does. */
const namesKeys = (title: string) => wordsOf(title) <= 6 && isAboutKeys(title)

/** The agent itself may have done that. */
const isTyped = ({ kind }: PageText) => kind === 'field' || kind === 'written'

/** "SHA256:uNiVztks…" says what it is. No name that somebody has given stands so close. */
const isSaidByItself = ({ text }: PageText, { start, key }: Key) =>
  /\b(?:sha-?\d+|md5):$/i.test(text.slice(Math.max(0, start - 10), start)) || /^sha\d+-/.test(key)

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
