import { useEffect, useState } from 'react'
import { copyToKeep } from '../../../lib/copy-with-auto-clear.ts'
import { Icon } from '../../../ui/Icon.tsx'

const SHOW_COPIED_MS = 2_000

/** Unlike a copied password, the key stays on the clipboard: it is copied to be kept. */
export function CopyKeyButton({ code }: { code: string }) {
  const [copiedAt, setCopiedAt] = useState<number | null>(null)

  useEffect(() => {
    if (copiedAt === null) return
    const timer = setTimeout(() => setCopiedAt(null), SHOW_COPIED_MS)
    return () => clearTimeout(timer)
  }, [copiedAt])

  async function copy() {
    try {
      await copyToKeep(code)
      setCopiedAt(Date.now())
    } catch {
      // The browser refused. The key is still there to be written down.
    }
  }

  return (
    <>
      <button type="button" className="button button-quiet button-icon" aria-label="Copy recovery key" onClick={copy}>
        <Icon name={copiedAt === null ? 'copy' : 'tick'} />
      </button>
      <span className="unseen" role="status">
        {copiedAt !== null && '✓'}
      </span>
    </>
  )
}
