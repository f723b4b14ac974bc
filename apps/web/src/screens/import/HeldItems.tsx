import { itemCount } from '@orvane-tavra/tavra-ui'
import type { ItemPayload } from '@orvane-tavra/web-core'
import type { ReadExport } from './read-export-file.ts'

interface HeldItemsProps {
  found: ReadExport
  missing: ItemPayload[]
  onImport: (found: ReadExport) => void
  onViewItems: () => void
}

/** Says that the vault has items of this export already, most often from an import that broke off. */
export function HeldItems({ found, missing, onImport, onViewItems }: HeldItemsProps) {
  const { length: total } = found.items
  const held = total - missing.length
  return (
    <div className="banner banner-warn" role="alert">
      <p>
        {missing.length > 0
          ? `Your vault already has ${held} of the ${itemCount(total)} in this file.`
          : `Your vault already has everything in this file: ${itemCount(total)}.`}
      </p>
      <div className="actions">
        {missing.length > 0 ? (
          <button type="button" className="button button-main" onClick={() => onImport({ ...found, items: missing })}>
            Import the rest: {itemCount(missing.length)}
          </button>
        ) : (
          <button type="button" className="button button-main" onClick={onViewItems}>
            View items
          </button>
        )}
        <button type="button" className="button" onClick={() => onImport(found)}>
          Import everything again
        </button>
      </div>
    </div>
  )
}
