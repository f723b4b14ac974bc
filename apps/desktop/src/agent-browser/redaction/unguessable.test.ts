/*
 * Checks `isUnguessable` from both sides: nearly all generated passwords must pass, and every
 * listed one that a person might make up must fail. The generated ones that pass are also held
 * against the vault's own strength estimator, which is loaded before the tests.
 */
import { generatePassword, loadPasswordStrength, passwordStrength } from '@orvane-tavra/web-core'
import { beforeAll, expect, it } from 'vitest'
import { isUnguessable } from './unguessable.ts'

beforeAll(() => loadPasswordStrength())

// The last number is the share that must be exceeded: more than 4750 of 5000 passwords for 0.95,
// more than 4400 for 0.88. The passwords are drawn anew in each run, so the share varies a little.
it.each([
  ['the vault makes for a change', { length: 24 }, 0.95],
  ['the vault makes by default', {}, 0.88],
])('takes nearly every password for unguessable that %s', (_which, options, least) => {
  const passwords = Array.from({ length: 5000 }, () => generatePassword(options))
  const unguessable = passwords.filter(isUnguessable)
  expect(unguessable.length / passwords.length).toBeGreaterThan(least)
  // Only the first 500 are rated. If the estimator returned nothing, undefined would differ from 4
  // too, and the test would fail instead of passing unnoticed.
  expect(unguessable.slice(0, 500).filter((password) => passwordStrength(password)?.score !== 4)).toEqual([])
})

// Each text is a list split at blanks, so no example may contain one. Some fail before any pattern
// is tried: "vT7#xkQ9!rW" has 11 characters where 12 are needed, and letters beyond ASCII are not
// allowed. Others lose too much: in "!QAZ2wsx#EDC4rfv" each group of four runs down one column of
// the keyboard, so nothing is left.
it.each([
  ['short', '493021 vT7#xkQ9!rW'],
  ['common', 'password Password123456!! Changeme!2024-Q1 Test1234!Test1234! Welcome2Acme!2024#1'],
  ['of names', 'Xanthippe-Kowalczyk-1987 Bella-2019-Tom! Max&Ada&Tom&Bob&Eva JoAnAlEdViTyBoCyDi LeoMiaZoeBenIda1357'],
  [
    'in digits and signs',
    'X4nth1pp3-K0w4lczyk-1987 Tr0ub4dor&3-X4nth1pp3! P@ssw0rd!P@ssw0rd! $uperM@n-B@tm@n-2020 M4tth14s&S4br1n4',
  ],
  ['turned round', 'eppihtnaX-kyzclawoK-7891 drowssap321!drowssap reierF-miT-2001!'],
  ['in changing case', 'xAnThIpPe-KoWaLcZyK-1987 sPoNgEbObSqUaRePaNtS hAUptbAhnhOf-1987! CORRECT-HORSE-BATTERY-STAPLE'],
  ['with signs in between', 'X.a.n.t.h.i.p.p.e.1987 B_e_l_l_a_2_0_1_9_! ***Bella***Tom***'],
  ['of words', 'CorrectHorseBatteryStaple Correct.Horse.Battery.Staple.9 IchLiebeDich4Ever!! WoAiBeijing-TAM1999'],
  ['of first letters', 'MB+KS+TW=Love1987! MB&KS&TW-family JB+KM+TW+LF=wir5 Tbontb,titq!1601 Msi5yo&hsnwR!2b||!2b'],
  [
    'from the keyboard',
    '!Q2w#E4r%T6y&U8i 1Qw2#er$5tY6 !q@W3E$r%T6Y&u 1qaz2wsx3edc4rfv !QAZ2wsx#EDC4rfv 1q2W3e4R5t6Y7u8I qwertzuiop+asdf !@#$%^&*()_+ Asdf;lkjAsdf;lkj',
  ],
  ['of dates', '12.03.1987-04.11.1990 Ada*10.12.1815+27.11.1852 14Aug04-Just-Married! 1987-03-12T08:15:00Z'],
  [
    'from the mail',
    '0041791234567 +33.6.12.34.56.78 DE89370400440532013000 GB29-NWBK-6016-1331-9268-19 4111-1111-1111-1111 ada.lovelace1815@example.org! Kunden-Nr.47110815-XY 00:1A:2B:3C:4D:5E',
  ],
  ['with accents', 'Zürich-Bärengässli-27 Łódź-Gdańsk-1410! Příliš-žluťoučký-kůň'],
  [
    'in other scripts',
    'Пароль-Наташа-1985 нАтАшА-иВаНоВа-1985 パスワード2020さくら 我爱你宝贝520-1314 비밀번호-서울-1988! كلمة-السر-محمد-1990 סיסמה-ירושלים-1967 🐶Bella🐶2019🐶Tom🐶',
  ],
])('takes passwords for guessable that are %s', (_how, passwords) => {
  // Comparing with an empty list makes a failure show which passwords got through.
  expect(passwords.split(' ').filter(isUnguessable)).toEqual([])
})

// These stand apart because the lists above are split at blanks. A blank lies outside the range
// from "!" to "~", so they fail whatever their length.
it.each([
  'correct horse battery staple',
  '+41 79 123 45 67',
  'DE89 3704 0044 0532 0130 00',
  "Mon chien s'appelle Bella!",
])('takes a password with blanks for guessable: %s', (password) => expect(isUnguessable(password)).toBe(false))
