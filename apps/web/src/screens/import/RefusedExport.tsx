import { itemCount } from '@orvane-tavra/tavra-ui'
import { LeftOut } from './LeftOut.tsx'
import type { ReadExport } from './read-export-file.ts'

interface RefusedExportProps {
  /** What could be read, if anything could. */
  found: ReadExport | null
  onImportRest: (found: ReadExport) => void
}

/** Says why nothing was saved, and offers a way on. */
export function RefusedExport({ found, onImportRest }: RefusedExportProps) {
  const count = found?.items.length ?? 0
  return (
    <>
      {count > 0 ? (
        <div className="banner banner-warn" role="alert">
          <p>Part of this export can't be imported. Look at what would be missing, then import the rest.</p>
        </div>
      ) : (
        <div className="banner banner-danger" role="alert">
          <p>We could not read that export. Check that it is a supported CSV or JSON file and try again.</p>
        </div>
      )}
      {found ? (
        <LeftOut
          title="What can't be imported"
          lines={found.leftOut}
          action={
            count > 0 && (
              <div className="actions form-end">
                <button type="button" className="button button-main" onClick={() => onImportRest(found)}>
                  Import the rest: {itemCount(count)}
                </button>
              </div>
            )
          }
        >
          Nothing has been saved yet. Rows are numbered as in a spreadsheet, where the column names are row 1.
        </LeftOut>
      ) : (
        <p className="note">
          What works best is the unencrypted CSV file of your password manager, just as it was saved. Pick the manager
          above to see how to get it. Archives, Bitwarden's JSON and files with more than 10,000 items or 10 MB can't be
          read.
        </p>
      )}
    </>
  )
}
