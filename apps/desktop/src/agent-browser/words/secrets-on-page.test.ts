import { expect, it } from 'vitest'
import { type PageText, showsKeys } from './key-names.ts'
import { addressWithoutKeys, secretsIn } from './secrets-on-page.ts'

const HEX = '1d40814d9321d58d086f7cc9af8b4579'
const OTHER_HEX = '9f86d081884c7d659a2feaa0c55ad015'
const UUID = '0f8fad5b-d9cb-469f-a165-70867728950e'

/** Texts one below the other. "field" and the like stand in front of what isn't a plain one, and the name in brackets. */
function textsOf(lines: string[]): PageText[] {
  return lines.map((line) => {
    const [, kind, name, text] = /^(?:(field|link|heading|control|address|hint|written)(?:\[(.*?)\])?: )?(.*)$/s.exec(
      line,
    )!
    return { kind: (kind as PageText['kind']) ?? 'text', name: name ?? '', text: text!.replaceAll('|', '\0') }
  })
}

function shown(lines: string[], place = '') {
  const texts = textsOf(lines)
  const secrets = secretsIn(texts, place)
  return texts.map((text) => secrets.textOf(text).replaceAll('\0', '|'))
}

it.each([
  ['behind its name', [`API key: ${HEX}`], ['API key: [hidden]']],
  ['below its name', ['Auth token', HEX], ['Auth token', '[hidden]']],
  ['in front of it', [`${HEX} (deploy token)`], ['[hidden] (deploy token)']],
  ['run together with its name', [`Secret|${HEX}|`], ['Secret|[hidden]|']],
  ['in two parts', [`Token: |${HEX.slice(0, 16)}||${HEX.slice(16)}|`], ['Token: |[hidden]|']],
  ['in a field', [`field[Client secret]: ${HEX}`], ['[hidden]']],
  [
    'in an address',
    [`See https://cal.test/ical/private-${HEX}/basic.ics`],
    ['See https://cal.test/ical/[hidden]/basic.ics'],
  ],
  ['with a known beginning, without any word', [`x ${'gh'}p_0QH6vgozV5b21rS18smtPfS9z3BRvA4tFlTc`], ['x [hidden]']],
  [
    'far from the word, if another of its form is near',
    ['Token', HEX, 'x'.repeat(400), OTHER_HEX],
    ['Token', '[hidden]', 'x'.repeat(400), '[hidden]'],
  ],
  [
    'of a server, up to its last line',
    ['-----BEGIN PRIVATE KEY-----', 'aGk=', '-----END PRIVATE KEY-----', 'Hi'],
    ['[hidden]', '[hidden]', '[hidden]', 'Hi'],
  ],
  [
    'that is a password of words',
    ['Contraseña del wifi: Naranja*Sol', 'Salida: 11:00'],
    ['Contraseña del wifi: [hidden]', 'Salida: 11:00'],
  ],
  ['in a sentence', ['Your password is Sommer2025! Change it soon.'], ['Your password is [hidden] Change it soon.']],
  [
    'in a file of settings',
    ["define('DB_PASSWORD', 'a b');", 'APP_DEBUG=false'],
    ["define('DB_PASSWORD', [hidden]);", 'APP_DEBUG=false'],
  ],
  ['in an address for programs', ['postgres://ada:harbour@db.test/shop'], ['postgres://ada:[hidden]@db.test/shop']],
  ['in groups', ['Enter this key: TPVB IR7D IZEQ FFGN'], ['Enter this key: [hidden]']],
  [
    'of twelve words',
    [
      'Recovery phrase',
      ...'harbor lantern sudden orphan velvet cactus mosquito jelly winter anchor puzzle tribe'.split(' '),
    ],
    ['Recovery phrase', ...Array(12).fill('[hidden]')],
  ],
])('hides a secret %s', (_where, lines, expected) => {
  expect(shown(lines)).toEqual(expected)
})

it.each([
  ['a commit', [`commit ${HEX}`, `DEPLOY_TOKEN=${OTHER_HEX}`], [`commit ${HEX}`, 'DEPLOY_TOKEN=[hidden]']],
  ['a commit by its address', [`address: /commit/${HEX}`, `Rotate the access token ${HEX}`], undefined],
  ['the order on a page that asks for no password', ['link: Change password', 'Order', UUID], undefined],
  ['what stands below a sentence', ['We have reset your password.', 'CASE-7A2B9C'], undefined],
  ['when a password was changed', ['Reset your password 12 Mar 2025 10:42'], undefined],
  ['a booking', ['Boarding pass', 'Q7XK2M8'], undefined],
  ['how many tokens there are', ['Tokens', '48151'], undefined],
  [
    'a recipe',
    ['Secret recipe', ...'flour butter sugar salt eggs milk honey yeast lemon vanilla cream nuts'.split(' ')],
    undefined,
  ],
])('leaves %s alone', (_what, lines, expected) => {
  expect(shown(lines)).toEqual(expected ?? textsOf(lines).map(({ text }) => text))
})

it('tells an agent nothing of its guesses', () => {
  const lines = (guess: string) => [
    'Wi-Fi password',
    'sail-away-4815',
    `field[Name]: ${guess}`,
    `field[Note]: ${guess}`,
  ]
  expect(shown(lines('sail-away-4815')).slice(2)).toEqual(Array(2).fill('sail-away-4815'))
  const withKey = (guess: string) => shown(['Token', HEX, `field[Name]: ${guess}`])
  expect(withKey(HEX)).toEqual(withKey(OTHER_HEX))
})

it('takes no text for the name of a key that the agent may have typed', () => {
  expect(shown(['Access token', 'x', 'field[Name]: Order number', HEX]).at(-1)).toBe('[hidden]')
})

it.each([
  ['Generate key', ['Servers'], true],
  ['Show', ['Auth token', '••••'], true],
  ['Mostrar clave', ['Comercio'], true],
  ['复制', ['开发者密钥'], true],
  ['Show more', ['Auth token'], false],
  ['Done', ['Auth token'], false],
  ['Show', ['Order 4815', 'Auth token'].reverse(), false],
])('knows whether "%s" below %j is for keys: %s', (label, lines, isForKeys) => {
  const texts = textsOf([...lines, `control: ${label}`])
  expect(showsKeys(label, texts, texts.length - 1)).toBe(isForKeys)
})

it.each([
  [`https://shop.example/reset-password/${HEX}`, 'https://shop.example/reset-password/[hidden]'],
  [`https://shop.example/orders/${UUID}`, `https://shop.example/orders/${UUID}`],
])('hides the key in an address: %s', (address, expected) => {
  expect(addressWithoutKeys(address)).toBe(expected)
})
