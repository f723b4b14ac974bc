import { expect, it } from 'vitest'
import { PIECE_MISSING } from '../lib/missing-piece.ts'
import { sentenceOf } from '../lib/sentence-of.ts'
import { explain, isUnreachable } from './connection.ts'

const url = 'https://vault.example/assets/qr-1.js'

it.each([
  ['Chromium', `Failed to fetch dynamically imported module: ${url}`],
  ['Firefox', `error loading dynamically imported module: ${url}`],
  ['Safari', 'Importing a module script failed.'],
  ['the bundler', 'Unable to preload CSS for /assets/OpenVault-1.css'],
  ['the vault core', 'a file of the vault core could not be loaded (404)'],
])('blames neither the connection nor the person when %s reports a missing piece', (_who, message) => {
  const error = new TypeError(message)
  expect(explain(error, () => "That email and password don't match an account.")).toBe(PIECE_MISSING)
  expect(sentenceOf(error, 'Could not read this QR image.')).toBe(PIECE_MISSING)
  expect(isUnreachable(error)).toBe(false)
})
