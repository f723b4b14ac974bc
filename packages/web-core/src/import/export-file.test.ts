/*
 * Runs whole export files through the import, from the raw text to the finished items. The CSV
 * tests go from the managers with a format of their own, over rows that are skipped or lose
 * something, to files that are read by their column names alone. The JSON tests cover plain lists
 * and the shapes that are refused. The last groups check files that are refused outright, empty
 * exports, and the limits on rows, bytes and running time. `importExport` reports what it skipped,
 * while `importGenericCsv` and `importJsonExport` return just the items.
 */
import { describe, expect, it } from 'vitest'
import { importExport, importGenericCsv, importJsonExport, MAX_IMPORT_BYTES } from './index.ts'

/**
 * Contains `:`, `?`, `&` and `=` but no comma or quote, so it can stand in a CSV field without
 * quotes.
 */
const LINK = 'otpauth://totp/Bank:ada?secret=JBSWY3DPEHPK3PXP&issuer=Bank'

/** A text of these rows, each with the line end that the manager writes. */
const lines = (end: string, ...rows: string[]) => rows.map((row) => row + end).join('')

describe('an export of', () => {
  // Passwords, notes and one-time code secrets must arrive exactly as written, so several of them
  // have spaces, quotes or line breaks at their edges. Titles, usernames, addresses and
  // collections are trimmed, as ` ada ` in Chrome's file shows. Some rows leave a column empty to
  // reach a fallback: Proton's email becomes the username, and Apple's address becomes the title.
  // In the last file the row isn't blank, because its password is a single space.
  it.each([
    [
      'Bitwarden',
      'bitwarden-csv',
      lines(
        '\n',
        'folder,favorite,type,name,notes,fields,reprompt,login_uri,login_username,login_password,login_totp',
        `Money 💶,1,login,Bank," two\nlines ",,0,"https://bank.example,https://b.example",ada,"p""a,ss ",${LINK}`,
        ',,note,Door,"code: ""12""",,0,,,,',
      ),
      [
        {
          type: 'login',
          title: 'Bank',
          username: 'ada',
          password: 'p"a,ss ',
          url: 'https://bank.example,https://b.example',
          notes: ' two\nlines ',
          totpSecret: LINK,
          collection: 'Money 💶',
        },
        { type: 'secure_note', title: 'Door', notes: 'code: "12"' },
      ],
    ],
    [
      'Proton Pass',
      'proton-pass-csv',
      lines(
        '\n',
        'type,name,url,email,username,password,note,totp,createTime,modifyTime,vault',
        `login,Bank,https://bank.example,ada@example.org,,=cmd|' /C',"",${LINK},1767225600,1767225600,Personal`,
        'note,"Wi-Fi, home",,,,,"it is\r\n""café""",,1767225600,1767225600,Personal',
      ),
      [
        {
          type: 'login',
          title: 'Bank',
          username: 'ada@example.org',
          password: "=cmd|' /C'",
          url: 'https://bank.example',
          notes: '',
          totpSecret: LINK,
          collection: 'Personal',
        },
        { type: 'secure_note', title: 'Wi-Fi, home', notes: 'it is\r\n"café"', collection: 'Personal' },
      ],
    ],
    [
      '1Password',
      '1password-csv',
      lines(
        '\n',
        'Title,Url,Username,Password,OTPAuth,Favorite,Archived,Tags,Notes',
        `Bank,https://bank.example,ada,"  spaces  ",${LINK},false,false,money;home,"PIN ""0000"""`,
      ),
      [
        {
          type: 'login',
          title: 'Bank',
          username: 'ada',
          password: '  spaces  ',
          url: 'https://bank.example',
          notes: 'PIN "0000"',
          totpSecret: LINK,
        },
      ],
    ],
    [
      'Apple',
      'apple-csv',
      lines(
        '\n',
        'Title,URL,Username,Password,Notes,OTPAuth',
        `bank.example (ada),https://bank.example/,ada,Ünï🔑-cøde,,${LINK}`,
        '"",https://shop.example/,,pass,,',
      ),
      [
        {
          type: 'login',
          title: 'bank.example (ada)',
          username: 'ada',
          password: 'Ünï🔑-cøde',
          url: 'https://bank.example/',
          notes: '',
          totpSecret: LINK,
        },
        {
          type: 'login',
          title: 'https://shop.example/',
          username: '',
          password: 'pass',
          url: 'https://shop.example/',
          notes: '',
        },
      ],
    ],
    [
      'Chrome',
      'chrome-csv',
      lines('\r\n', 'name,url,username,password,note', 'bank.example,https://bank.example/login, ada ,"a,b","1\n2"'),
      [
        {
          type: 'login',
          title: 'bank.example',
          username: 'ada',
          password: 'a,b',
          url: 'https://bank.example/login',
          notes: '1\n2',
        },
      ],
    ],
    [
      'LastPass',
      'lastpass-csv',
      lines(
        '\n',
        'url,username,password,totp,extra,name,grouping,fav',
        `https://bank.example,ada,p&amp;w,${LINK},"PIN 1234\ntwo lines ",Bank,Money\\Home,0`,
        'http://sn,,,,"-----BEGIN KEY-----\nMIIE\n",Server key,,0',
      ),
      [
        {
          type: 'login',
          title: 'Bank',
          username: 'ada',
          password: 'p&amp;w',
          url: 'https://bank.example',
          notes: 'PIN 1234\ntwo lines ',
          totpSecret: LINK,
          collection: 'Money\\Home',
        },
        { type: 'secure_note', title: 'Server key', notes: '-----BEGIN KEY-----\nMIIE\n' },
      ],
    ],
    [
      'another manager, with a byte-order mark',
      'generic-csv',
      '\ufeff"URL", Password\n, \n',
      [{ type: 'login', title: 'Imported login', username: '', password: ' ', url: '', notes: '' }],
    ],
  ])('%s arrives whole', (_manager, format, text, items) => {
    // Empty `skipped` and `warnings` are part of the check, so a row can't lose something
    // unnoticed.
    expect(importExport(text, { fileName: 'export.csv' })).toEqual({ format, items, skipped: [], warnings: [] })
    // The strict variant gives the same items, since nothing was left out that would make it
    // refuse.
    expect(importGenericCsv(text)).toEqual(items)
  })
})

describe('rows that cannot be imported whole', () => {
  // The column `login_password` marks the file as Bitwarden's, the only format in which a filled
  // `fields` column leads to a warning.
  const header = 'type,name,password,login_password,fields'

  it('are numbered by record: a blank line counts, a line break in quotes does not', () => {
    // The header is record 1 and the quoted title, in spite of its line break, record 2. The blank
    // line is record 3: it is dropped, but only after it was counted. So the row with three fields
    // is number 4, `c` is 5 and `few` is 6.
    const text = lines('\n', 'title,password', '"a\nb",1', '', 'too,many,fields', 'c,2', 'few')
    const { items, skipped } = importExport(text)
    expect(items.map(({ title }) => title)).toEqual(['a\nb', 'c'])
    expect(skipped).toEqual([
      { row: 4, reason: 'wrong number of columns' },
      { row: 6, reason: 'wrong number of columns' },
    ])
  })

  // Each set of columns is the least that leads to its provider: with only known columns, `vault`
  // means Proton and `tags` 1Password, while `title` with `url` fits no dialect. Types are trimmed
  // and put in lower case before the lookup. `constructor` must get the general message; in a
  // plain object, the lookup would find an inherited function under that name.
  it.each([
    ['type,name,password,vault', ' creditCard ', 'Proton card not imported'],
    ['type,name,password,vault', 'ALIAS', 'Proton alias not imported'],
    ['type,name,password,login_password', 'identity', 'Bitwarden identity not imported'],
    ['type,name,password,tags', 'sshKey', '1Password SSH key not imported'],
    ['type,name,password,note', 'wifi', 'Chrome Wi-Fi not imported'],
    ['type,title,password,otpauth', 'custom', 'Apple custom item not imported'],
    ['type,title,password,url', 'constructor', 'Generic unsupported item type not imported'],
  ])('are left out under %s when their type is %s', (columns, type, reason) => {
    // The second row is a plain login, to show that a skipped row doesn't stop the ones after it.
    const text = lines('\n', columns, `${type},a,b,c`, 'login,a,b,c')
    expect(importExport(text)).toMatchObject({
      items: [{ type: 'login' }],
      skipped: [{ row: 2, reason }],
      warnings: [],
    })
  })

  it('arrive without the custom fields of Bitwarden, with a warning', () => {
    // Row 3 has only a space in `fields`, which counts as empty and gives no warning. Row 5 is a
    // card: it is skipped before its custom fields are looked at, so it appears under `skipped`
    // and not under `warnings`.
    const text = lines('\n', header, 'login,a,,b,PIN: 1', 'note,c,,, ', 'note,d,,,PIN: 2', 'card,e,,,PIN: 3')
    expect(importExport(text)).toMatchObject({
      items: [{ title: 'a' }, { title: 'c' }, { title: 'd' }],
      skipped: [{ row: 5 }],
      warnings: [
        { row: 2, reason: 'custom fields not imported' },
        { row: 4, reason: 'custom fields not imported' },
      ],
    })
  })

  // One skipped row or one warning is enough to refuse the whole file, even though the row before
  // it is fine.
  it.each([
    ['left out', 'card,a,,b,'],
    ['imported in part', 'login,a,,b,PIN: 1'],
  ])('stop an import of all or nothing when they would be %s', (_how, row) => {
    expect(() => importGenericCsv(lines('\n', header, 'login,a,,b,', row))).toThrow(
      "This export has items Tavra can't import yet; nothing was imported.",
    )
  })
})

/** What else managers and browsers write today. */
it.each([
  [
    'Firefox',
    '"url","username","password","httpRealm","formActionOrigin","guid","timeCreated","timeLastUsed","timePasswordChanged"',
    '"https://bank.example","ada","x","","https://bank.example","{0a1b}","1767225600000","1767225600000","1767225600000"',
    { title: 'https://bank.example', url: 'https://bank.example' },
    [],
  ],
  [
    'Firefox, with a login for a part of a website',
    '"url","username","password","httpRealm","formActionOrigin","guid"',
    '"https://bank.example","ada","x","Staff only","https://login.example","my spare key"',
    { url: 'https://bank.example' },
    ['httpRealm', 'formActionOrigin', 'guid'],
  ],
  [
    'KeePassXC',
    '"Group","Title","Username","Password","URL","Notes","TOTP","Icon","Last Modified","Created"',
    '"Root/Money","Bank","ada","x","https://bank.example","n","","0","2026-01-01T00:00:00Z","2026-01-01T00:00:00Z"',
    { title: 'Bank', notes: 'n', collection: 'Root/Money' },
    [],
  ],
  [
    'KeePass',
    '"Account","Login Name","Password","Web Site","Comments"',
    '"Bank","ada","x","https://bank.example","n"',
    { title: 'Bank', url: 'https://bank.example', notes: 'n' },
    [],
  ],
  [
    'Dashlane',
    'username,username2,username3,title,password,note,url,category,otpUrl',
    `ada,ada@example.org,,Bank,x,n,https://bank.example,Money,${LINK}`,
    { title: 'Bank', notes: 'n', collection: 'Money', totpSecret: LINK },
    ['username2'],
  ],
  [
    'NordPass',
    'name,url,additional_urls,username,password,note,cardnumber,pin,folder,full_name,email,type,custom_fields',
    'Bank,https://bank.example,"[""https://b.example""]",ada,x,n,,1234,Money,,,password,"[{""label"":""PUK""}]"',
    { title: 'Bank', notes: 'n', collection: 'Money' },
    ['additional_urls', 'pin', 'custom_fields'],
  ],
  [
    'RoboForm',
    'Name,Url,MatchUrl,Login,Pwd,Note,Folder,RfFieldsV2',
    'Bank,https://bank.example,https://bank.example,ada,x,n,/Money,"User ID$,,,txt,ada"',
    { title: 'Bank', notes: 'n', collection: '/Money' },
    ['RfFieldsV2'],
  ],
  [
    'somebody who added columns',
    'title,url,username,password,totp,PIN,Created,Attachments,fav',
    'Bank,,ada,x,,x,in Paris,key.pem,0',
    { title: 'Bank' },
    ['PIN', 'Created', 'Attachments'],
  ],
])('takes what it knows of a file from %s, and names the rest', (_manager, header, row, login, expected) => {
  const leftOut: string[] = []
  // Collects only the columns that aren't flagged as bookkeeping. Whether a column is reported
  // depends on its value and not just its name: Firefox's `guid` isn't expected in the list when
  // it is `{0a1b}`, but it is when somebody has written `my spare key` there.
  const onLeftOut = (name: string, isBookkeeping: boolean) => isBookkeeping || leftOut.push(name)
  const { format, items, skipped } = importExport(lines('\n', header, row), { onLeftOut })
  // Each of these headers has a column outside `KNOWN_CSV_HEADERS` and none that gives a manager
  // away by itself, so no dialect matches.
  expect({ format, skipped }).toEqual({ format: 'generic-csv', skipped: [] })
  expect(items).toMatchObject([{ type: 'login', username: 'ada', password: 'x', ...login }])
  // A column that repeats what the item already has isn't named. In the first Firefox file,
  // `formActionOrigin` equals the address and stays out; in the second it differs and is listed.
  expect(leftOut).toEqual(expected)
})

describe('a JSON export', () => {
  it('of plain items arrives whole', () => {
    // Begins with a space and ends with a line feed, so trimming it anywhere would make the
    // comparison fail.
    const secret = ' =1+1 😀\n'
    // The last entry goes through `JSON.parse` because that creates an own property called
    // `__proto__`. In an object literal the same key would set the prototype, and `JSON.stringify`
    // would then leave it out of the test's text.
    const entries = [
      { type: 'card', title: ' Card ', number: secret, cvv: '012', expiry: ' 01/30 ', colour: 'red', pin: 1234 },
      { type: '__sharing_identity', name: ' Bank ', password: secret, url: '' },
      { title: '  ', name: 'Not this', notes: secret },
      JSON.parse('{ "name": "Shop", "__proto__": { "username": "mallory" }, "constructor": 1 }'),
    ]
    // Titles are trimmed, but the secret isn't. Unknown names such as `colour`, the number in
    // `pin` and the empty `url` disappear without a warning, an unknown type becomes a login, and
    // a blank title isn't replaced by `name`. Nothing from `__proto__` reaches the last item.
    const items = [
      { type: 'card', title: 'Card', number: secret, cvv: '012', expiry: '01/30' },
      { type: 'login', title: 'Bank', password: secret },
      { type: 'login', title: 'Imported item', notes: secret },
      { type: 'login', title: 'Shop' },
    ]
    expect(importExport(JSON.stringify({ items: entries }))).toEqual({
      format: 'json',
      items,
      skipped: [],
      warnings: [],
    })
    // A bare list is accepted like one under `items`, also after white space.
    expect(importJsonExport(` \n${JSON.stringify(entries)}`)).toEqual(items)
  })

  // A single entry with a numbered type or a nested `login` is enough to refuse the file, wherever
  // it stands in the list.
  it.each([
    ['broken', '[{"password":"hunter2"', 'invalid JSON export'],
    ['encrypted', '{"encrypted":true,"items":[]}', 'encrypted Bitwarden JSON exports are not supported'],
    ['numbering its types', '[{"name":"a"},{"type":1}]', 'Bitwarden JSON exports are not supported'],
    ['with logins inside', '[7,{"name":"a","login":{}}]', 'Bitwarden JSON exports are not supported'],
    ['without a list', '{"vaults":{}}', 'unsupported JSON export shape'],
    ['of nothing', 'null', 'unsupported JSON export shape'],
    ['of lists', '[["name"]]', 'unsupported JSON export shape'],
    ['of objects that are no items', '[{"name":"a"},{"login":"","colour":"red"}]', 'unsupported JSON export shape'],
  ])('%s is refused', (_what, text, refusal) => {
    // The file name matters for `null`: read as CSV, that text would be refused for its missing
    // column names instead.
    expect(() => importExport(text, { fileName: 'Export.JSON' })).toThrow(refusal)
  })
})

// Two of these messages depend on how much of the header is known. `hunter2,ada` has no known
// column, so it is taken for a file without a header. `username,password` has known columns, but
// neither a title nor an address that could name an item.
it.each([
  ['no text', 7 as never, '', 'import must be text'],
  ['a 1Password archive', 'title,password', 'Export.1PUX', '1Password .1pux exports are not supported'],
  ['a ZIP archive', '\ufeff PK\u0003\u0004', '', 'ZIP archives are not supported'],
  ['an encrypted message', '\n-----BEGIN PGP MESSAGE-----', '', 'PGP-armoured exports are not supported'],
  ['a file without column names', 'hunter2,ada\n', '', 'this file has no column names; export again with headers'],
  ['columns that name no item', 'username,password', '', 'unsupported CSV headers'],
  ['columns without a password', 'title,username', '', 'unsupported CSV headers'],
  ['a column without a name', 'title,password,,', '', 'unsupported CSV headers'],
  ['a column that stands twice', 'title,password, TITLE', '', 'malformed CSV: duplicate headers'],
  [
    'rows that all differ from the header',
    'title,password\na\nb\n',
    '',
    'CSV has no data rows with the expected number',
  ],
])('refuses %s', (_what, text, fileName, refusal) => {
  // `toThrow` looks for a part of the message, so the last refusal can be cut short here.
  expect(() => importExport(text, { fileName })).toThrow(refusal)
})

// In the third text, the line with only a comma is blank too, as both its fields are empty. No
// rows are left then, and that mustn't count as a file whose rows all differ from the header.
it.each(['', 'title,password\n', 'title,password\n\n,\n'])('finds nothing in an export of nothing: %j', (text) => {
  expect(importExport(text)).toEqual({ format: 'generic-csv', items: [], skipped: [], warnings: [] })
})

describe('the limits', () => {
  it('count only rows that are not blank', () => {
    // Puts a blank line before each row, so the allowed 10,000 rows take up 20,000 lines after the
    // header. A limit on lines would refuse them.
    const rows = (count: number) => `title,password\n${'\na,b\n'.repeat(count)}`
    expect(importExport(rows(10_000)).items).toHaveLength(10_000)
    expect(() => importExport(rows(10_001))).toThrow('import exceeds the 10,000 data rows limit')

    // The limit for CSV rows holds for JSON entries as well.
    const entries = (count: number) => JSON.stringify(Array(count).fill({ name: 'a' }))
    expect(importExport(entries(10_000)).items).toHaveLength(10_000)
    expect(() => importExport(entries(10_001))).toThrow('import exceeds the 10,000 data rows limit')
  })

  it('count bytes', () => {
    // Makes a text of exactly `bytes` bytes: the header, the separators and the two short fields
    // take 26, and each `é` takes two in UTF-8. The text has only about half as many characters,
    // so a limit on characters would let the larger file pass.
    const note = (bytes: number) => `title,password,notes\na,b,${'é'.repeat((bytes - 26) / 2)}\n`
    expect(importExport(note(MAX_IMPORT_BYTES)).items).toHaveLength(1)
    expect(() => importExport(note(MAX_IMPORT_BYTES + 2))).toThrow('import exceeds the 10 MB limit')
  })

  // Repeats a text until the file is almost at the byte limit. The 100 bytes left over are room
  // for the header and the ends that the cases add, so the byte limit isn't what stops them.
  const fill = (text: string) => text.repeat((MAX_IMPORT_BYTES - 100) / text.length)
  // Half a million different names, which repeating one text can't give.
  const numbers = (write: (number: number) => string) => Array.from({ length: 500_000 }, (_, i) => write(i)).join('')

  // If the import took more than linear time for one of these, the test would run into its time limit.
  it.each([
    ['columns', `title,password\n${fill(',')}`, 'unsupported CSV headers'],
    ['column names', `title,password${numbers((number) => `,${number}`)}`, 'unsupported CSV headers'],
    ['blank lines', `title,password\n${fill('\n')}a,b`, 1],
    ['rows', `title,password\n${fill('a,b\n')}`, 'import exceeds the 10,000 data rows limit'],
    ['quotes', `title,password\na,"${fill('""')}"`, 1],
    ['lists in lists', `[{"name":"a","b":${fill('[')}`, 'invalid JSON export'],
    ['keys', `[{"name":"a"${numbers((number) => `,"${number}a":1`)}}]`, 1],
  ])('hold when somebody sends millions of %s', (_what, text, outcome) => {
    // Where a message is expected, it must match in full. The two cases with too many columns stop
    // at the 10,001st field, long before the end of the text. The one with too many rows is read
    // to its end, but only 10,001 rows are kept in memory.
    expect(outcomeOf(text)).toBe(outcome)
  })

  // Turns success into the number of items and failure into the message, so that one table can
  // hold both outcomes.
  function outcomeOf(text: string): number | string {
    try {
      return importExport(text).items.length
    } catch (error) {
      return (error as Error).message
    }
  }
})
