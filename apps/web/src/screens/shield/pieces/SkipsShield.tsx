import type { ShieldWarning } from '@orvane-tavra/desktop-bridge'
import { warningSentences } from './warning-sentences.ts'

/** An app that has a key of its own can call the provider past Shield. */
export function SkipsShield({ name, warnings }: { name: string; warnings: readonly ShieldWarning[] }) {
  return (
    <p className="banner banner-warn" role="alert">
      <span>
        <b>{name} can skip Shield.</b> It has its own provider key, so it can send calls without going through tavra.{' '}
        {warningSentences(warnings).join(' ')}
      </span>
    </p>
  )
}
