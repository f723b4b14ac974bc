/** The password managers to import from, and how to get an export out of each. */
import { type SimpleIcon, si1password, siApple, siBitwarden, siGoogle, siProton } from 'simple-icons'

export interface ImportProvider {
  id: string
  name: string
  icon?: Pick<SimpleIcon, 'hex' | 'path'>
  /** Each step has a text of its own, which is also its key in the list. */
  steps: readonly string[]
}

const LAST_STEP = 'Choose the file below. Delete it after the import: anyone who opens it can read your passwords.'

export const importProviders: readonly ImportProvider[] = [
  {
    id: 'google',
    name: 'Google',
    icon: siGoogle,
    steps: [
      'In Chrome, open the menu, then Passwords and autofill, then Google Password Manager.',
      'Choose Settings, then Download file beside Export passwords.',
      "Confirm that it's you and save the CSV file.",
      LAST_STEP,
    ],
  },
  {
    id: 'apple',
    name: 'Apple',
    icon: siApple,
    steps: [
      'On your Mac, open the Passwords app.',
      'In the menu bar, choose File, then Export All Passwords to File.',
      "Confirm that it's you and save the CSV file.",
      LAST_STEP,
    ],
  },
  {
    id: 'proton-pass',
    name: 'Proton Pass',
    icon: siProton,
    steps: [
      'In Proton Pass, open Settings, then Export.',
      'Choose CSV as the file format, then Export.',
      "Tavra takes logins and notes. Aliases, cards and identities in the file can't be imported.",
      LAST_STEP,
    ],
  },
  {
    id: '1password',
    name: '1Password',
    icon: si1password,
    steps: [
      'In the 1Password desktop app, choose File, then Export, then your account.',
      'Enter your account password and choose CSV as the file format.',
      'Choose Export Data and save the file.',
      LAST_STEP,
    ],
  },
  {
    id: 'bitwarden',
    name: 'Bitwarden',
    icon: siBitwarden,
    steps: [
      "Custom fields can't be imported. If your logins have any, move what they hold to the notes first.",
      'In the Bitwarden web app, open Tools, then Export.',
      'Choose .csv as the file format, then Export, and enter your master password.',
      LAST_STEP,
    ],
  },
]
