/*
 * Runs the grouped card number field in a real browser, with presses, touches and drags sent
 * through the DevTools protocol. Before each test the field is rendered and its number revealed,
 * so that it starts out grouped. The tests then check that the blanks go at the right moment, and
 * that caret and selection stay with the same digits.
 */
import { useState } from 'react'
import { beforeEach, expect, it } from 'vitest'
import { cdp, page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '@orvane-tavra/tavra-ui/tokens.css'
import '../../../components.css'
import { SecretInput } from '../fields/SecretInput.tsx'

const FIELD = { key: 'number', label: 'Card number', mono: true, grouped: true } as const
const GROUPED = '4242 4242 4242 4242'
const PLAIN = '4242424242424242'

function CardNumber() {
  const [number, setNumber] = useState(PLAIN)
  return (
    <>
      <SecretInput id="number" field={FIELD} value={number} onChange={setNumber} />
      <output>{number}</output>
    </>
  )
}

const input = page.getByLabelText('Card number')
const element = () => input.element() as HTMLInputElement
const selection = () => [element().selectionStart, element().selectionEnd]

/** Sends touches and held mouse buttons to the browser, as the operating system does. */
const { send } = cdp() as unknown as { send: (event: `Input.${string}`, data: object) => Promise<void> }

/** The point in the window behind the first `position` characters of the field. */
function pointAt(position: number) {
  const { font, paddingLeft } = getComputedStyle(element())
  const drawing = document.createElement('canvas').getContext('2d')!
  drawing.font = font
  // Measuring zeros works because the field is monospaced: a digit and a blank are equally wide.
  const textWidth = drawing.measureText('0'.repeat(position)).width
  // The test page runs in a frame, but the events take coordinates of the outer window, so the
  // frame's offset is added.
  const frame = window.frameElement!.getBoundingClientRect()
  const { left, top, height } = element().getBoundingClientRect()
  return { x: frame.left + left + Number.parseFloat(paddingLeft) + textWidth, y: frame.top + top + height / 2 }
}

const mouse = (type: string, point: object) =>
  send('Input.dispatchMouseEvent', { type, ...point, button: 'left', buttons: 1, clickCount: 1 })

beforeEach(async () => {
  await render(<CardNumber />)
  await page.getByRole('button', { name: 'Show card number' }).click()
  await expect.element(input).toHaveValue(GROUPED)
})

it('keeps the caret with its digits when the number is clicked, and groups it again afterwards', async () => {
  await mouse('mousePressed', pointAt(9))
  await mouse('mouseReleased', pointAt(9))
  await expect.element(input).toHaveValue(PLAIN)
  expect(selection()).toEqual([8, 8])

  // The caret stands behind the eighth digit. Backspace removes that 2 and the 1 takes its place;
  // leaving the field then groups the number again.
  await userEvent.keyboard('{Backspace}1')
  await userEvent.tab()
  await expect.element(input).toHaveValue('4242 4241 4242 4242')
  await expect.element(page.getByRole('status')).toHaveTextContent('4242424142424242')
})

it('keeps the caret with its digits when the number is tapped', async () => {
  await send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: [pointAt(9)] })
  await send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] })
  await expect.element(input).toHaveValue(PLAIN)
  expect(selection()).toEqual([8, 8])
})

it('selects all digits when the number is reached with the keyboard', async () => {
  // Focus that comes without a press starts the editing at once. The browser has selected all 19
  // characters by then, which become 16 digits.
  await userEvent.tab({ shift: true })
  await expect.element(input).toHaveValue(PLAIN)
  expect(selection()).toEqual([0, 16])
})

it('selects the digits that were dragged over, wherever the mouse button is released', async () => {
  await mouse('mousePressed', pointAt(5))
  await mouse('mouseMoved', pointAt(14))
  // The blanks must stay during the drag, or the digits would move under the pointer. Positions 5
  // and 14 have 4 and 12 digits before them.
  expect(element().value).toBe(GROUPED)
  // This point lies below the field, so only a listener on the window hears the release.
  await mouse('mouseReleased', { x: pointAt(14).x, y: 400 })
  await expect.element(input).toHaveValue(PLAIN)
  expect(selection()).toEqual([4, 12])
})

it('takes what is typed while the mouse button is still down', async () => {
  await mouse('mousePressed', pointAt(9))
  // The 7 lands in the grouped text and puts the caret at 10. One blank lies before it, so without
  // blanks the caret is at 9.
  await send('Input.insertText', { text: '7' })
  await mouse('mouseReleased', pointAt(9))
  expect([element().value, ...selection()]).toEqual(['42424242742424242', 9, 9])
})
