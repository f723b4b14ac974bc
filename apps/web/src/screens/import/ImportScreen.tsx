import { itemCount } from '@orvane-tavra/tavra-ui'
import { bringIntoSight } from '../../lib/bring-into-sight.ts'
import { useKeptFocus } from '../../ui/use-kept-focus.ts'
import { type OnUnsavedChange, useUnsaved } from '../../ui/use-unsaved.ts'
import { DropZone } from './DropZone.tsx'
import { HeldItems } from './HeldItems.tsx'
import { importFormatLabels } from './import-format-labels.ts'
import { LeftOut } from './LeftOut.tsx'
import { ProviderSteps } from './ProviderSteps.tsx'
import { RefusedExport } from './RefusedExport.tsx'
import { type ImportState, type OnFindMissing, type OnImport, useImport } from './use-import.ts'
import './import.css'

interface ImportScreenProps {
  onImport: OnImport
  onFindMissing: OnFindMissing
  onViewItems: () => void
  onUnsavedChange?: OnUnsavedChange
}

export function ImportScreen({ onImport, onFindMissing, onViewItems, onUnsavedChange }: ImportScreenProps) {
  const { state, importFile, ...ways } = useImport(onImport, onFindMissing)
  // While the file is only being read, nothing is lost.
  useUnsaved(state.step === 'busy' && state.progress !== '', onUnsavedChange)
  const keptFocus = useKeptFocus<HTMLDivElement>()
  return (
    <div className="stack">
      <header>
        <h1>Import from a file</h1>
        <p className="quiet">Your export is read on this device, then each item is encrypted before it's saved.</p>
      </header>
      <ProviderSteps />
      <div {...keptFocus} className="group">
        <DropZone state={state} onFile={importFile} />
        <Outcome state={state} {...ways} onViewItems={onViewItems} />
      </div>
    </div>
  )
}

interface OutcomeProps extends Pick<ReturnType<typeof useImport>, 'start' | 'goOn' | 'save'> {
  state: ImportState
  onViewItems: () => void
}

function Outcome({ state, start, goOn, save, onViewItems }: OutcomeProps) {
  if (state.step === 'idle' || state.step === 'busy') return null
  const found = 'found' in state ? state.found : null
  return (
    // On a small screen, what follows the file chooser would stay out of sight.
    <div ref={bringIntoSight} className="group">
      {state.step === 'failed' && (
        <div className="banner banner-danger" role="alert">
          <p>{state.error}</p>
          {found && (
            <button type="button" className="button button-main" onClick={() => goOn(found)}>
              Continue the import
            </button>
          )}
        </div>
      )}
      {state.step === 'refused' && <RefusedExport found={state.found} onImportRest={start} />}
      {state.step === 'held' && <HeldItems {...state} onImport={save} onViewItems={onViewItems} />}
      {state.step === 'done' && (
        <>
          <div className="banner banner-ok" role="status">
            <p>
              {itemCount(state.count)} imported and encrypted in this vault. From {importFormatLabels[state.format]}.
            </p>
            <button type="button" className="button button-main" onClick={onViewItems}>
              View items
            </button>
          </div>
          <LeftOut lines={state.leftOut} title="What was left out">
            Keep the export until you have what you need of this.
          </LeftOut>
        </>
      )}
    </div>
  )
}
