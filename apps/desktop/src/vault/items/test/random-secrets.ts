/** API keys as somebody could have them, and the forms in which one can stand in another text. */

const ALPHABETS = [
  'abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789',
  `-_.~!*'()"\\/+=&%?# \n\t`,
  'äß秘密🔑é',
]

/** The same ones each time. */
export function* randomSecrets(count: number): Generator<string> {
  let state = 1
  function below(limit: number) {
    // Math.imul returns a signed 32-bit number and the remainder keeps its sign, so the state can
    // be negative. That is why below takes the absolute value.
    state = Math.imul(state, 48_271) % 0x7fff_ffff
    return Math.abs(state) % limit
  }
  for (let secret = 0; secret < count; secret++) {
    // Spreading splits by code point, so the key emoji is never cut in half. For the first secret
    // below(3) is 48271 % 3 = 1, which picks two alphabets.
    const characters = ALPHABETS.slice(0, 1 + below(3)).flatMap((alphabet) => [...alphabet])
    yield Array.from({ length: 6 + below(80) }, () => characters[below(characters.length)]).join('')
  }
}

const inHex = (secret: string) => Buffer.from(secret).toString('hex')
const units = (secret: string) => Array.from({ length: secret.length }, (_, index) => secret.charCodeAt(index))

/**
 * The name in the header puts four bytes before the secret. Base64 works in groups of three, so
 * the secret's characters differ from those of its plain Base64.
 */
export const encodings: Readonly<Record<string, (secret: string) => string>> = {
  'as it is': (secret) => secret,
  'in a JSON text': (secret) => JSON.stringify(secret),
  'in base64': (secret) => Buffer.from(secret).toString('base64'),
  'in base64url': (secret) => Buffer.from(secret).toString('base64url'),
  'in a header with a name': (secret) => `Basic ${Buffer.from(`ada:${secret}`).toString('base64')}`,
  'in hexadecimal': inHex,
  'in upper-case hexadecimal': (secret) => inHex(secret).toUpperCase(),
  'in an address': encodeURIComponent,
  'in an address, with lower-case escapes': (secret) => lowerEscapes(encodeURIComponent(secret)),
  'with every byte escaped': (secret) => inHex(secret).replace(/../g, '%$&'),
  'twice in an address': (secret) => encodeURIComponent(encodeURIComponent(secret)),
  'as escaped UTF-16': (secret) =>
    units(secret)
      .map((unit) => `\\u${unit.toString(16).padStart(4, '0')}`)
      .join(''),
}

const lowerEscapes = (text: string) => text.replace(/%../g, (escaped) => escaped.toLowerCase())
