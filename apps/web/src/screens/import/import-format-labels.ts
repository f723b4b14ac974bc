import type { ImportResult } from '@orvane-tavra/web-core'

/** What the page calls the format of a file once it is imported. */
export const importFormatLabels: Record<ImportResult['format'], string> = {
  'chrome-csv': 'Chrome / Google',
  'apple-csv': 'Apple',
  'proton-pass-csv': 'Proton Pass',
  '1password-csv': '1Password',
  'bitwarden-csv': 'Bitwarden',
  'lastpass-csv': 'LastPass',
  'generic-csv': 'CSV',
  json: 'JSON',
}
