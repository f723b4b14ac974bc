import { RESULT_LABELS } from './event-words.ts'

const LOOKS: Partial<Record<string, string>> = {
  succeeded: 'note',
  awaiting_approval: 'tag tag-warn',
  denied: 'tag tag-danger',
  failed: 'tag tag-danger',
}

/** How an event or a run ended, where that can be told. What went well is the quietest. */
export function ResultTag({ status }: { status: string | null }) {
  if (status === null) return null
  return <span className={LOOKS[status] ?? 'tag'}>{RESULT_LABELS[status] ?? status}</span>
}
