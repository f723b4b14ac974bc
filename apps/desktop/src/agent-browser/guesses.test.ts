/** An agent can have any number of guesses shown to it, and "[hidden]" among them would tell which one is right. */
import { expect, it } from 'vitest'
import type { LoginLender } from './sign-in/login-lender.ts'
import { aSession } from './test/a-session.ts'
import { codePage, loginPage } from './test/played-forms.ts'

/**
 * Signs in with a given password and code, has the agent open pages full of guesses, and collects
 * every answer. Two runs with different secrets must give equal answers, since a difference would
 * show which guess was right.
 */
const numbers = (digits: number) => Array.from({ length: 10 ** digits }, (_, pin) => `${pin}`.padStart(digits, '0'))
const NAMES = ['Bella', 'Luna', 'Xanthippe-Kowalczyk', 'X4nth1pp3_K0w4lczyk']
const YEARS = Array.from({ length: 100 }, (_, year) => 1930 + year)
const LIKELY = NAMES.flatMap((name) => YEARS.flatMap((year) => ['-', '', '!'].map((sign) => `${name}${sign}${year}!`)))

/** What an agent reads after Tavra has signed in with this login. */
async function readsAfter(password: string, code: string) {
  const credentials: LoginLender = { withLogin: (_place, use) => use({ username: 'ada', password, totp: () => code }) }
  // The six-digit numbers are split over two pages. Both codes and the password 482913 lie below
  // 500000, so they stand on /1.
  const lists = [numbers(4), numbers(6).slice(0, 500_000), numbers(6).slice(500_000), LIKELY]
  const pages = Object.fromEntries(lists.map((guesses, at) => [`/${at}`, { text: guesses.join(' ') }]))
  const { open, read, window } = await aSession(
    { '/login': loginPage('/code'), '/code': codePage(), '/home': {}, ...pages },
    { itemId: 'login' },
    { credentials },
  )
  await open('/login')
  // Without this, equal answers would prove nothing, as the secrets might never have been in use.
  expect(window.typed.map(([, text]) => text)).toEqual(['ada', password, code])
  const answers: unknown[] = []
  for (const path of Object.keys(pages)) answers.push(await open(path), await read())
  return answers
}

it('tells an agent nothing of a password and a code that it can guess', async () => {
  const answers = await readsAfter('482913', '493021')
  // Answers alternate between open and read, so index 1 is the text of /0, the four-digit numbers.
  expect(answers[1]).toMatchObject({ ok: true, text: expect.stringMatching(/^0000 0001 .* 9999$/) })
  expect(await readsAfter('Xanthippe-Kowalczyk-1987!', '118203')).toEqual(answers)
})
