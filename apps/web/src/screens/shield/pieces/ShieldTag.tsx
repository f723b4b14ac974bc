/*
 * Wraps a short text in a span whose tone picks a CSS class beside `tag`.
 */
import type { ReactNode } from 'react'

export type Tone = 'ok' | 'warn' | 'danger' | 'accent' | 'neutral'

export function ShieldTag({ tone = 'neutral', children }: { tone?: Tone; children: ReactNode }) {
  return <span className={tone === 'neutral' ? 'tag' : `tag tag-${tone}`}>{children}</span>
}
