/*
 * Draws texts that are far too long or too tall and checks what reaches the page. The bounds are
 * put on the DOM prototypes once, before the first render, and stay for all the tests here. The
 * tests cover a screen that takes no care itself, a long text that opens piece by piece, and the
 * two kinds of field.
 */
import { useState } from 'react'
import { expect, it } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { boundDrawnTexts } from './bound-drawn-texts.ts'
import { LongText } from './LongText.tsx'
import { TextBox, TextInput } from './TextInput.tsx'

const HIGH_PILE = `Z${'\u0301'.repeat(1000)}`
const LOW_PILE = 'Z\u0301\u0301'
/**
 * 52,889 characters with the line breaks, well over the 10,000 that a field shows of it below.
 */
const NOTE = Array.from({ length: 2000 }, (_, line) => `Line ${line} of a long letter`).join('\n')

boundDrawnTexts()

function CarelessScreen({ name, count }: { name: string; count: number }) {
  return (
    <>
      <b title={name}>{name}</b>
      <section aria-label={name}>
        {count} of {name}
      </section>
      <select>
        <option value={name}>{name}</option>
      </select>
    </>
  )
}

it('bounds what a screen draws without a thought, however it is drawn', async () => {
  const { container, rerender } = await render(<CarelessScreen name="Bank" count={1} />)
  // The first render creates the elements, and these two change them, so that both ways of drawing
  // are checked.
  for (const name of [HIGH_PILE, 'Bank again']) {
    await rerender(<CarelessScreen name={name} count={2} />)
    const drawn = name === HIGH_PILE ? LOW_PILE : name
    expect(container.textContent).toBe(`${drawn}2 of ${drawn}${drawn}`)
    expect(container.querySelector('b')!.title).toBe(drawn)
    expect(container.querySelector('section')!.ariaLabel).toBe(drawn)
    // What isn't drawn stays as it is.
    expect(container.querySelector('option')!.value).toBe(name)
  }
})

it('draws a letter in full once somebody wants to read all of it', async () => {
  const { container } = await render(<LongText text={NOTE} />)
  expect(container.textContent).toContain(NOTE.slice(0, 9000))
  const more = page.getByRole('button', { name: /^Show more/ })
  while (more.query()) await more.click()
  expect(container.textContent).toBe(NOTE)
})

it.each([
  ['a title', TextInput, HIGH_PILE, 'Z'],
  ['a note', TextBox, NOTE, NOTE.slice(0, 10_000)],
])('keeps the rest of %s that is too much for its field, until it is deleted', async (_what, Input, text, shown) => {
  // Follows the state of `Field`, so that the test can see the whole value and not just what the
  // field shows.
  let value = text
  function Field() {
    const [typed, setTyped] = useState(text)
    value = typed
    return <Input value={typed} onType={setTyped} />
  }
  await render(<Field />)
  const field = page.getByRole('textbox')
  await expect.element(field).toHaveValue(shown)
  await field.fill('Bank')
  // For the title, `shown` is "Z", so all 1000 marks are still behind the new word.
  expect(value).toBe(`Bank${text.slice(shown.length)}`)
  await expect.element(field).toHaveValue('Bank')

  await page.getByRole('button', { name: 'Delete them' }).click()
  expect(value).toBe('Bank')
  // What people type or paste themselves is theirs to see.
  await field.fill(NOTE.replaceAll('\n', ' '))
  // The line breaks became spaces because a single-line input would drop them.
  await expect.element(field).toHaveValue(NOTE.replaceAll('\n', ' '))
})
