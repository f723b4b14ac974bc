import type { ItemPayload } from '@orvane-tavra/web-core'
import { useEffect, useRef, useState } from 'react'
import { sentenceOf } from '../../lib/sentence-of.ts'
import { setImportFlag } from './import-flags.ts'
import { type ReadExport, readExportFile } from './read-export-file.ts'

/** Saves the items, and calls `onProgress` after each. The error of a failed import says how many were saved. */
export type OnImport = (payloads: ItemPayload[], onProgress: (saved: number, total: number) => void) => Promise<unknown>

export type ImportState =
  | { step: 'idle' }
  | { step: 'busy'; progress: string }
  | { step: 'failed'; error: string }
  /** Nothing was saved. `found` is what could be read of the file: the person may still import that part. */
  | { step: 'refused'; found: ReadExport | null }
  | ({ step: 'done'; count: number } & Pick<ReadExport, 'format' | 'leftOut'>)

/** One import at a time. */
export function useImport(onImport: OnImport) {
  const [state, setState] = useState<ImportState>({ step: 'idle' })
  const isOpen = useRef(false)
  useEffect(() => {
    isOpen.current = true
    return () => {
      isOpen.current = false
    }
  }, [])

  async function importFile(file: File) {
    if (state.step === 'busy') return
    if (!/\.(csv|json)$/i.test(file.name)) {
      setState({ step: 'failed', error: 'Choose a CSV or JSON password export.' })
      return
    }
    setState({ step: 'busy', progress: '' })
    // The importer's error messages are for developers, so the person doesn't see them.
    const found = await readExportFile(file).catch(() => null)
    // Reading from a network drive can take minutes. By then somebody else's vault may be open.
    if (!isOpen.current) return
    if (!found || found.isPartial) setState({ step: 'refused', found })
    else await save(found)
  }

  async function save({ items, format, leftOut }: ReadExport) {
    const showProgress = (saved: number, total: number) =>
      setState({ step: 'busy', progress: `Importing ${saved} of ${total}…` })
    showProgress(0, items.length)
    try {
      await onImport(items, showProgress)
      if (items.length > 0) setImportFlag('done')
      setState({ step: 'done', count: items.length, format, leftOut })
    } catch (error) {
      setState({ step: 'failed', error: sentenceOf(error) })
    }
  }

  return { state, importFile, save }
}
