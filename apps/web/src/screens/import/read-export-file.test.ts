import { expect, it } from 'vitest'
import { readExportFile } from './read-export-file.ts'

const HEADER = 'title,url,username,password,folder\n'
const utf16 = (text: string) => Buffer.from(`\ufeff${text}`, 'utf16le')

it('puts what lay in no folder into a collection of its own', async () => {
  const export_ = new File([`${HEADER}Bank,,ada,x,\nShop,,ada,y,Home\n`], 'export.csv')
  const { format, items } = await readExportFile(export_)
  expect(format).toBe('generic-csv')
  expect(items.map(({ title, collection }) => [title, collection])).toEqual([
    ['Bank', 'Imported'],
    ['Shop', 'Home'],
  ])
})

it.each([
  ['UTF-8', `${HEADER}Bank,,ada,pässword,\n`],
  ['what a spreadsheet saves', utf16(`${HEADER}Bank,,ada,pässword,\n`)],
])('reads %s', async (_encoding, content) => {
  const { items } = await readExportFile(new File([content], 'export.csv'))
  expect(items[0]?.password).toBe('pässword')
})

class UnreadFile extends File {
  override arrayBuffer = () => Promise.reject(new Error('was read'))
  override size = 700_000_000
}

it.each([
  ['a row that would be lost', `${HEADER}Bank,,ada,x,\nShop,,\n`],
  ['custom fields that would be lost', 'name,login_uri,login_password,fields\nBank,,x,PIN: 1234\n'],
  ['an encoding that would change a password', Buffer.from(`${HEADER}Bank,,ada,pässword,\n`, 'latin1')],
  ['no export at all', 'Dear Ada,'],
])('refuses %s', async (_case, content) => {
  const refusal = 'We could not read that export. Check that it is a supported CSV or JSON file and try again.'
  await expect(readExportFile(new File([content], 'export.csv'))).rejects.toThrow(refusal)
})

it('refuses a film without reading it', async () => {
  const failure = await readExportFile(new UnreadFile([], 'film.csv')).catch((error) => error)
  expect(failure.cause.message).toBe('the file is too large')
})
