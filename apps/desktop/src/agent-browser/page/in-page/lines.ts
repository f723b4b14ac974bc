/**
 * The lines of a page as people read them.
 *
 * What was written there or can be chosen is no part of them, nor are buttons, and what is struck out.
 */
import { SEAM } from '../../words/amounts.ts'
import { eachIn, isInline } from './elements.ts'
import { attribute, call, isTag, read } from './members.ts'
import type { Element, PageDocument, PageWindow } from './page-types.ts'

declare const window: PageWindow
declare const document: PageDocument

export interface Line {
  /** `SEAM` parts the texts of its elements, and `FIELD` stands for each field. */
  text: string
  /** In which it stands. */
  element: Element
  fields: Element[]
}

export const FIELD = '\x01'

const LEFT_OUT = `script, style, noscript, template, iframe, svg, datalist, s, del, strike, button, [role="button"],
  [role="radio"], [role="checkbox"], [role="switch"], [role="option"], [contenteditable]:not([contenteditable="false"])`

export function linesOfPage(): Line[] {
  const body = read(document, 'body')
  const lines: Line[] = []
  let line: Line | null = null
  if (body) readInto(body, body)
  return lines.filter(({ text }) => /[^\s\0]/.test(text))

  function add(text: string, block: Element) {
    if (!line) {
      line = { text: '', element: block, fields: [] }
      lines.push(line)
    }
    line.text += text
  }

  /** `block` is the nearest element around it whose text stands in lines of its own. */
  function readInto(element: Element, block: Element) {
    eachIn(
      element,
      (text) => add(text.replaceAll(FIELD, ''), block),
      (child) => readElement(child, block),
    )
  }

  function readElement(element: Element, block: Element) {
    if (isTag(element, 'input', 'textarea', 'select')) {
      if (['hidden', 'submit', 'button', 'reset', 'image'].includes(element.type!)) return
      add(FIELD, block)
      line!.fields.push(element)
      return
    }
    if (call(element, 'matches', LEFT_OUT) || isChoice(element)) return
    const { display, visibility, opacity, textDecorationLine } = window.getComputedStyle(element)
    if (display === 'none' || visibility !== 'visible' || Number(opacity) === 0) return
    if (textDecorationLine.includes('line-through')) return

    const goesOn = isInline(display)
    if (!goesOn || isTag(element, 'br')) line = null
    // Nothing outside an element contains what the element keeps to itself.
    const ownBlock = goesOn || 'host' in call(element, 'getRootNode') ? block : element
    add(SEAM, ownBlock)
    // Scripts often put the price there.
    if (!read(element, 'textContent').trim()) add(attribute(element, 'data-amount'), ownBlock)
    if (isTag(element, 'sup')) add(raisedText(element, line!), ownBlock)
    else readInto(element, ownBlock)
    add(SEAM, ownBlock)
    if (!goesOn) line = null
  }
}

/** Cents are often raised, and so are the numbers of footnotes. */
function raisedText(element: Element, { text }: Line): string {
  const raised = read(element, 'textContent').trim()
  if (/^\d\d$/.test(raised) && /\d[\s\0]*$/.test(text)) return `.${raised}`
  return /^\d$/.test(raised) ? '' : raised
}

/** The text of a radio button or a checkbox. */
function isChoice(element: Element): boolean {
  const control = isTag(element, 'label') && read(element, 'control')
  return !!control && ['radio', 'checkbox'].includes(control.type!)
}
