/**
 * The texts of a page in the order in which people read them, each with what the page calls it.
 *
 * The browser's own text of a page runs a label and its value together where only a style sets them apart.
 */

import { SEAM } from '../../words/amounts.ts'
import type { PageText } from '../../words/key-names.ts'
import { linkOf } from './addresses.ts'
import { eachIn, isInline } from './elements.ts'
import { attribute, call, isTag, lower, namesOf, read } from './members.ts'
import type { Element, PageDocument, PageWindow } from './page-types.ts'
import { labelOf } from './texts.ts'

declare const window: PageWindow
declare const document: PageDocument

export interface Text extends PageText {
  /** In which it stands. */
  element: Element
  /** What parts it from the one before. */
  gap: '' | '\t' | '\n'
}

type Place = Pick<Text, 'element' | 'kind' | 'name' | 'term'>

const UNSEEN = 'script, style, noscript, template, iframe, object, video, audio, canvas, svg title, svg desc, svg defs'
const CONTROL = 'button, summary, [role="button"], [role="tab"], [role="menuitem"], [role="switch"], [role="checkbox"]'
const HEADING = 'h1, h2, h3, h4, h5, h6, legend, caption, [role="heading"]'
const HINTS = ['aria-label', 'title', 'alt', 'placeholder']
const BUTTONS = ['submit', 'button', 'reset']
const MAX_HEAD = 100
const WORDLESS = ['hidden', 'image', 'checkbox', 'radio', 'file', 'range', 'color']

export function textsOfPage(): Text[] {
  const texts: Text[] = []
  let current: Text | null = null
  let gap: Text['gap'] = '\n'
  const headsOf = createHeads()
  const body = read(document, 'body')
  if (body) readInto(body, { element: body, kind: 'text', name: '' })
  return texts.filter(({ text }) => /[^\s\0]/.test(text))

  function part(by: Text['gap']) {
    current = null
    if (by) gap = by
  }

  function add(text: string, place: Place) {
    if (!current) {
      if (!text.trim() || text === SEAM) return
      current = { ...place, text: '', gap }
      gap = ''
      texts.push(current)
    }
    // A text counts as a link only where nothing else stands in it.
    if (current.kind === 'link' && /[^\s\0]/.test(text)) current.kind = place.kind
    current.text += text
  }

  function readInto(element: Element, place: Place) {
    const { visibility, whiteSpace } = window.getComputedStyle(element)
    const keepsLines = /^(?:pre|break)/.test(whiteSpace)
    const isClosed = call(element, 'matches', 'details:not([open])')
    eachIn(
      element,
      (text) => visibility === 'visible' && addLines(text, keepsLines, place),
      (child) => readElement(child, place),
      isClosed ? call(element, 'querySelectorAll', ':scope > summary') : undefined,
    )
  }

  function addLines(text: string, keepsLines: boolean, place: Place) {
    for (const [index, line] of (keepsLines ? text.split('\n') : [text.replace(/\s+/g, ' ')]).entries()) {
      if (index > 0) part('\n')
      add(line, place)
    }
  }

  function readElement(element: Element, around: Place) {
    const { display } = window.getComputedStyle(element)
    // It has none where it isn't shown at all.
    if (!display || display === 'none' || call(element, 'matches', UNSEEN)) return
    for (const hint of HINTS) addApart(attribute(element, hint), { element, kind: 'hint', name: '' })
    if (isTag(element, 'input', 'textarea')) return addField(element)
    if (call(element, 'matches', 'a[href]')) {
      addApart(linkOf(element)?.pathname ?? '', { element, kind: 'address', name: read(element, 'textContent') })
    }

    const isControl = call(element, 'matches', CONTROL)
    const isCell = display === 'table-cell'
    const isBlock = !isInline(display) || isTag(element, 'br')
    const place = { ...around, kind: kindOf(element, around, isControl) }
    if (isBlock || isControl) {
      const by = isCell && read(element, 'previousElementSibling') ? '\t' : isBlock ? '\n' : ''
      part(by)
      readInto(element, { ...place, element, ...(isCell ? headsOf(element) : termOf(element)) })
      part(isBlock ? '\n' : '')
    } else {
      add(SEAM, place)
      readInto(element, place)
      add(SEAM, place)
    }
  }

  function addField(element: Element) {
    if (WORDLESS.includes(element.type!)) return
    const kind = BUTTONS.includes(element.type!) ? 'hint' : 'field'
    const name = `${labelOf(element)} ${namesOf(element)}`.trim()
    for (const line of element.value!.split('\n')) addApart(line, { element, kind, name })
  }

  function addApart(text: string, place: Place) {
    if (!text.trim()) return
    current = null
    texts.push({ ...place, text, gap: '' })
  }
}

function kindOf(element: Element, { kind }: Place, isControl: boolean): Text['kind'] {
  if (kind === 'control' || isControl) return 'control'
  if (read(element, 'isContentEditable')) return 'written'
  if (kind === 'heading' || call(element, 'matches', HEADING)) return 'heading'
  return call(element, 'matches', 'a[href]') ? 'link' : kind
}

/** Returns the term that an element alone answers, in a list of terms or in a row of two. */
function termOf(element: Element): Pick<Text, 'term'> {
  const before = read(element, 'previousElementSibling')
  if (!before) return {}
  if (isTag(element, 'dd')) return isTag(before, 'dt') && isShortAnswer(element) ? { term: textOf(before) } : {}
  const parent = read(element, 'parentElement')
  // The second of many is no row, and the others needn't be counted.
  if (!parent || read(before, 'previousElementSibling') || [...read(parent, 'children')].length !== 2) return {}
  const isRow = /flex|grid/.test(window.getComputedStyle(parent).display) && !call(before, 'matches', HEADING)
  if (!isRow || !isShortAnswer(element)) return {}
  const isSentence = [before, element].some((each) => /[.!?]$/.test(read(each, 'textContent').trim()))
  return isSentence ? {} : { term: textOf(before) }
}

/** Beside a field stands how to fill it in, and beside a menu the whole page. */
const isShortAnswer = (element: Element) =>
  read(element, 'textContent').trim().length <= MAX_HEAD && !call(element, 'querySelector', 'input, select, textarea')

const textOf = (element: Element | undefined) => (element ? read(element, 'textContent').slice(0, MAX_HEAD) : '')

/**
 * Returns a function for what stands at the head of a cell's row and of its column. In a table without heads, the second cell
 * answers the first.
 */
function createHeads() {
  const heads = new Map<Element, string[]>()
  const isHead = (cell: Element) => isTag(cell, 'th') || lower(cell, 'role') === 'columnheader'

  function columnsOf(table: Element): string[] {
    const row = call(table, 'querySelector', 'tr, [role="row"]')
    const cells = row ? [...read(row, 'children')] : []
    return cells.every(isHead) ? cells.map(textOf) : []
  }

  return (cell: Element): Pick<Text, 'name' | 'term'> => {
    const row = read(cell, 'parentElement')
    const table = call(cell, 'closest', 'table, [role="table"], [role="grid"]')
    if (!row || !table) return { name: '' }
    if (!heads.has(table)) heads.set(table, columnsOf(table))
    const columns = heads.get(table)!
    const cells = [...read(row, 'children')]
    const index = cells.indexOf(cell)
    const column = columns[index] ?? ''
    const first = index > 0 ? textOf(cells[0]) : ''
    const name = `${first} ${column}`.trim()
    const isPair = index === 1 && (cells.length === 2 || columns.length === 0)
    const term = isPair ? name : column
    return { name, term: isHead(cell) || !isShortAnswer(cell) ? '' : term }
  }
}

/** Returns what people read on the page. */
export function joined(texts: Text[], textOf: (text: Text) => string): string {
  return texts
    .filter(({ kind }) => !['field', 'hint', 'address'].includes(kind))
    .map((text) => text.gap + textOf(text).replaceAll(SEAM, ''))
    .join('')
    .replace(/ +(?=\n|$)/g, '')
    .trim()
}
