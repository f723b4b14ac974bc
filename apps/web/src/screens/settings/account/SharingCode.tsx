import { copyToKeep } from '../../../lib/copy-with-auto-clear.ts'
import { Feedback } from '../../../ui/Feedback.tsx'
import { useFeedback } from '../../../ui/use-feedback.ts'

/** "Copied. Send it…" stands in this card. Below the recovery codes, it would seem to ask people to send those. */
export function SharingCode({ code }: { code: string }) {
  const { feedback, run } = useFeedback()
  const copy = () => run(() => copyToKeep(code), 'Copied. Send it to anyone who wants to share with you.')
  return (
    <section className="card" aria-label="Your sharing code">
      <header>
        <h2>Your sharing code</h2>
        <p className="note">
          Send it to someone before they share with you. It identifies your key and can’t unlock anything.
        </p>
      </header>
      <div className="well line">
        <code>{code}</code>
        <button type="button" className="button" onClick={copy}>
          Copy
        </button>
      </div>
      <Feedback feedback={feedback} />
    </section>
  )
}
