/** What this browser remembers about imports, so that the vault stops suggesting one. */
import { readStored, writeStored } from '../../lib/browser-storage.ts'

type ImportFlag = 'cardDismissed' | 'done'

const keyOf = (flag: ImportFlag) => `ot.import.${flag}`

export const hasImportFlag = (flag: ImportFlag) => readStored('local', keyOf(flag)) === '1'
export const setImportFlag = (flag: ImportFlag) => writeStored('local', keyOf(flag), '1')
