import { randomBytes } from '../crypto.ts'

/** Without characters that look like another, and without those that forms and command lines tend to spoil. */
const SETS = {
  lower: 'abcdefghijkmnopqrstuvwxyz',
  upper: 'ABCDEFGHJKLMNPQRSTUVWXYZ',
  digits: '23456789',
  symbols: '!@#$%^&*()-_=+[]{};:,.?',
}

/** Every set takes part unless it is given as false. */
export type PasswordOptions = { length?: number } & { [Name in keyof typeof SETS]?: boolean }

/** A random password with at least one character of every set that takes part. */
export function generatePassword(options: PasswordOptions = {}): string {
  const { length = 20 } = options
  if (!Number.isInteger(length) || length < 8 || length > 256) {
    throw new Error('password length must be between 8 and 256')
  }
  const sets = Object.entries(SETS)
    .filter(([name]) => options[name as keyof typeof SETS] !== false)
    .map(([, characters]) => characters)
  if (sets.length === 0) throw new Error('at least one character set is required')

  const pool = sets.join('')
  const characters = sets.map(drawFrom)
  while (characters.length < length) characters.push(drawFrom(pool))
  shuffle(characters)
  return characters.join('')
}

function drawFrom(characters: string): string {
  return characters[randomBelow(characters.length)]!
}

function shuffle(characters: string[]): void {
  for (let last = characters.length - 1; last > 0; last--) {
    const other = randomBelow(last + 1)
    const moved = characters[last]!
    characters[last] = characters[other]!
    characters[other] = moved
  }
}

/** A whole number from 0 to `limit` - 1, each equally likely. */
function randomBelow(limit: number): number {
  // The numbers past the last whole multiple of `limit` would make the first remainders likelier than the others.
  const end = 2 ** 32 - (2 ** 32 % limit)
  for (;;) {
    const drawn = new DataView(randomBytes(4).buffer).getUint32(0)
    if (drawn < end) return drawn % limit
  }
}
