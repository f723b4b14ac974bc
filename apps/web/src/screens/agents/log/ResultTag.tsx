import { RESULT_LABELS } from '../agent-tables.ts'

const LOOKS: Partial<Record<string, string>> = {
  succeeded: 'note',
  awaiting_approval: 'tag tag-warn',
  denied: 'tag tag-danger',
  failed: 'tag tag-danger',
}

/** How an event or a run ended. What went well is the quietest. */
export function ResultTag({ status }: { status: string }) {
  return <span className={LOOKS[status] ?? 'tag'}>{RESULT_LABELS[status] ?? status}</span>
}
