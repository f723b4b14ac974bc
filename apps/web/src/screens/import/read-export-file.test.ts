import { expect, it } from 'vitest'
import { readExportFile } from './read-export-file.ts'

const HEADER = 'title,url,username,password,folder\n'
const utf16 = (text: string) => Buffer.from(`\ufeff${text}`, 'utf16le')

it('puts items without a folder into the collection "Imported"', async () => {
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

it('names what it leaves out, and keeps the rest', async () => {
  const text = `type,name,url,email,username,password,note,totp,createTime,PIN
login,Bank,,ada@example.org,ada,x,"two
lines",,1767225600,
creditCard,Visa,,,,,,,,
login,Shop,,ada@example.org,,y,,,,12
creditCard,Amex,,,,,,,,
alias,Short
`
  const { items, leftOut, isPartial } = await readExportFile(new File([text], 'export.csv'))
  expect(items.map(({ title }) => title)).toEqual(['Bank', 'Shop'])
  expect(isPartial).toBe(true)
  expect(leftOut).toEqual([
    'Proton card not imported: rows 3, 5',
    'Wrong number of columns: row 6',
    'Other fields not imported: email, createTime, PIN',
  ])
})

it('leaves out one-time codes that the vault can’t make, and says of which logins', async () => {
  const link = 'otpauth://totp/x?secret=JBSWY3DPEHPK3PXP'
  const codes = [
    ['Bank', `${link}&digits=8`],
    ['Games', 'steam://JBSWY3DPEHPK3PXP'],
    ['Mail', link],
    ['Old', 'JBSWY3DP'],
  ]
  const rows = codes.map(([title, code]) => `${title},x,${code}\n`).join('')
  const { items, leftOut } = await readExportFile(new File([`title,password,otpauth\n${rows}`], 'export.csv'))
  expect(items.map(({ totpSecret }) => totpSecret)).toEqual([undefined, undefined, link, 'JBSWY3DP'])
  expect(leftOut).toEqual(['One-time codes not imported: Bank, Games'])
})

it.each([
  [
    'custom fields',
    'name,login_uri,login_password,fields,favorite\nBank,,x,PIN: 1234,0\n',
    ['Custom fields not imported: row 2'],
    true,
  ],
  ['tags', 'Title,Url,Password,Favorite,Tags\nBank,,x,false,money\n', ['Other fields not imported: Tags'], true],
  [
    'a one-time code of another kind',
    'title,password,otpauth\nGames,x,steam://JBSWY3DPEHPK3PXP\n',
    ['One-time codes not imported: Games'],
    true,
  ],
  [
    'what a JSON file adds, beside its items too',
    '{"version":1,"files":["key.pem"],"items":[{"name":"Bank","password":"1234","id":7,"uris":[],"old":["x"],"pin":1234,"constructor":1}]}',
    ['Other fields not imported: id, old, pin, constructor, files'],
    true,
  ],
  [
    'the end of a long folder name',
    `name,url,password,folder\nBank,,x,${'Clients/'.repeat(6)}\n`,
    [`Folder names cut after 40 characters: ${'Clients/'.repeat(6)}`],
    true,
  ],
  [
    'nothing but the times of its entries',
    'name,url,password,createTime,modifyTime\nBank,,x,1767225600,1767225600\n',
    ['Other fields not imported: createTime, modifyTime'],
    false,
  ],
  ['nothing', `${HEADER}Bank,,ada,x,Home\n`, [], false],
])('asks before it leaves out %s', async (_case, text, leftOut, isPartial) => {
  expect(await readExportFile(new File([text], 'export.csv'))).toMatchObject({ leftOut, isPartial })
})

class UnreadFile extends File {
  override arrayBuffer = () => Promise.reject(new Error('was read'))
  override size = 700_000_000
}

it.each([
  ['an encoding that would change a password', Buffer.from(`${HEADER}Bank,,ada,pässword,\n`, 'latin1')],
  ['no export at all', 'Dear Ada,'],
])('refuses %s', async (_case, content) => {
  await expect(readExportFile(new File([content], 'export.csv'))).rejects.toThrow()
})

it('refuses a film without reading it', async () => {
  await expect(readExportFile(new UnreadFile([], 'film.csv'))).rejects.toThrow('the file is too large')
})
