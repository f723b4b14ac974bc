import { expect, it } from 'vitest'
import { createClipboardWipe } from './clipboard-wipe.ts'

it.each([
  ['what the vault has copied', 'secret', 'secret', ''],
  ['the same with the line ends of Windows', 'two\r\nlines', 'two\nlines', ''],
  ['nothing that was copied since', 'a paragraph', 'secret', 'a paragraph'],
  ['nothing for a page that names no text', 'a paragraph', undefined, 'a paragraph'],
])('wipes %s', async (_what, held, copied, left) => {
  let text = held
  const clipboard = {
    readText: async () => text,
    async writeText(next: string) {
      text = next
    },
  }
  await createClipboardWipe(clipboard).wipe(copied)
  expect(text).toBe(left)
})
