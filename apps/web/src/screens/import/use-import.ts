import type { ItemPayload } from '@orvane-tavra/web-core'
import { useEffect, useRef, useState } from 'react'
import { sentenceOf } from '../../lib/sentence-of.ts'
import { setImportFlag } from './import-flags.ts'
import { type ReadExport, readExportFile } from './read-export-file.ts'

/** Saves the items, and calls `onProgress` after each. The error of a failed import says how many were saved. */
export type OnImport = (payloads: ItemPayload[], onProgress: (saved: number, total: number) => void) => Promise<unknown>

/** Returns the payloads that the vault lacks. */
export type OnFindMissing = (payloads: ItemPayload[]) => Promise<ItemPayload[]>

const NO_ITEMS =
  'There are no items in this file, so nothing was imported. Keep your passwords where they are, and export them again.'

export type ImportState =
  | { step: 'idle' }
  | { step: 'busy'; progress: string }
  /** `found` is what was being imported, if the file could be read: the person may go on with it. */
  | { step: 'failed'; error: string; found?: ReadExport }
  /** Nothing was saved. `found` is what could be read of the file: the person may still import that part. */
  | { step: 'refused'; found: ReadExport | null }
  /** Nothing was saved. The vault has some of the items already, and lacks only the `missing` ones. */
  | { step: 'held'; found: ReadExport; missing: ItemPayload[] }
  | ({ step: 'done'; count: number } & Pick<ReadExport, 'format' | 'leftOut'>)

/** One import at a time. */
export function useImport(onImport: OnImport, onFindMissing: OnFindMissing) {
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
    else if (found.items.length === 0) setState({ step: 'failed', error: NO_ITEMS })
    else await start(found)
  }

  /** An earlier import of the file may have broken off. So the person is asked before anything is saved a second time. */
  async function start(found: ReadExport) {
    const missing = await findMissing(found)
    if (missing?.length === found.items.length) await save(found)
    else if (missing) setState({ step: 'held', found, missing })
  }

  /** Goes on with an import that has failed. */
  async function goOn(found: ReadExport) {
    const missing = await findMissing(found)
    if (missing?.length === 0) setState({ step: 'held', found, missing })
    else if (missing) await save({ ...found, items: missing })
  }

  async function findMissing(found: ReadExport): Promise<ItemPayload[] | null> {
    setState({ step: 'busy', progress: '' })
    try {
      const missing = await onFindMissing(found.items)
      return isOpen.current ? missing : null
    } catch (error) {
      setState({ step: 'failed', error: sentenceOf(error), found })
      return null
    }
  }

  async function save(found: ReadExport) {
    const { items, format, leftOut } = found
    const showProgress = (saved: number, total: number) =>
      setState({ step: 'busy', progress: `Importing ${saved} of ${total}…` })
    showProgress(0, items.length)
    try {
      await onImport(items, showProgress)
      setImportFlag('done')
      setState({ step: 'done', count: items.length, format, leftOut })
    } catch (error) {
      setState({ step: 'failed', error: sentenceOf(error), found })
    }
  }

  return { state, importFile, start, goOn, save }
}
