import type { ImportResult, ItemPayload } from '@orvane-tavra/web-core'
import { useState } from 'react'
import { sentenceOf } from '../../lib/sentence-of.ts'
import { setImportFlag } from './import-flags.ts'
import { readExportFile } from './read-export-file.ts'

/** Saves the items, and tells after each of them how many are. A failure says how far it came. */
export type OnImport = (payloads: ItemPayload[], onProgress: (saved: number, total: number) => void) => Promise<unknown>

export type ImportState =
  | { step: 'idle' }
  | { step: 'busy'; progress: string }
  | { step: 'failed'; error: string }
  | { step: 'done'; count: number; format: ImportResult['format'] }

/** One import at a time. */
export function useImport(onImport: OnImport) {
  const [state, setState] = useState<ImportState>({ step: 'idle' })

  async function importFile(file: File) {
    if (state.step === 'busy') return
    if (!/\.(csv|json)$/i.test(file.name)) {
      setState({ step: 'failed', error: 'Choose a CSV or JSON password export.' })
      return
    }
    setState({ step: 'busy', progress: '' })
    try {
      const { format, items } = await readExportFile(file)
      await onImport(items, (saved, total) => setState({ step: 'busy', progress: `Importing ${saved} of ${total}…` }))
      if (items.length > 0) setImportFlag('done')
      setState({ step: 'done', count: items.length, format })
    } catch (error) {
      setState({ step: 'failed', error: sentenceOf(error) })
    }
  }

  return { state, importFile }
}
