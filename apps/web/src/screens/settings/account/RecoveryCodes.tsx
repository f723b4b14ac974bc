/*
 * Lists freshly issued recovery codes and offers to copy or download them. Both go through the
 * caller's `run`, so their outcome shows in the caller's feedback line, and Done only calls
 * `onDone`, with which TwoStepCard drops the codes.
 */
import { bringIntoSight } from '../../../lib/bring-into-sight.ts'
import { copyToKeep } from '../../../lib/copy-with-auto-clear.ts'
import { downloadFile } from '../../../lib/download-file.ts'
import type { useFeedback } from '../../../ui/use-feedback.ts'

interface RecoveryCodesProps {
  codes: readonly string[]
  run: ReturnType<typeof useFeedback>['run']
  onDone: () => void
}

/** Shows the recovery codes, which can't be shown again. */
export function RecoveryCodes({ codes, run, onDone }: RecoveryCodesProps) {
  // One code on a line, for the clipboard and the file alike: `first-code` and `second-code`
  // become two lines with no line break after the last. The codes also serve as list keys, so they
  // have to differ from each other.
  const text = codes.join('\n')
  return (
    <div ref={bringIntoSight} className="group">
      <header>
        <h3>Save your recovery codes</h3>
        <p className="note">Each code works once. They will not be shown again.</p>
      </header>
      <ul className="well">
        {codes.map((code) => (
          <li key={code}>
            <code>{code}</code>
          </li>
        ))}
      </ul>
      <div className="actions">
        <button type="button" className="button" onClick={() => run(() => copyToKeep(text), 'Recovery codes copied.')}>
          Copy codes
        </button>
        <button
          type="button"
          className="button"
          onClick={() => run(() => downloadFile('orvane-tavra-recovery-codes.txt', text, 'text/plain'))}
        >
          Download
        </button>
        <button type="button" className="button" onClick={onDone}>
          Done
        </button>
      </div>
    </div>
  )
}
