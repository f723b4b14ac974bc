/** No character that looks like another: people also copy passwords by hand. */
const ALPHABET = 'abcdefghjkmnpqrstuvwxyzABCDEFGHJKLMNPQRSTUVWXYZ23456789!#-'
const LENGTH = 20

/** Numbers from here on would make the first characters likelier than the others. */
const DRAW_END = 2 ** 32 - (2 ** 32 % ALPHABET.length)

const drawRandom = () => crypto.getRandomValues(new Uint32Array(LENGTH))

/** The password that "Generate" puts in the field. */
export function generateFieldPassword(draw: () => Iterable<number> = drawRandom): string {
  let password = ''
  while (password.length < LENGTH) {
    const fair = [...draw()].filter((number) => number < DRAW_END)
    password += fair.map((number) => ALPHABET[number % ALPHABET.length]).join('')
  }
  return password.slice(0, LENGTH)
}
