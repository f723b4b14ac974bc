import { type FocusEvent, useLayoutEffect, useRef } from 'react'
import type { AgentSectionId } from './agent-sections.tsx'

/**
 * Each section of the console begins at its top, however far the one before it was scrolled. So does the page of an
 * agent, which hides the console. When that page closes, the owner goes on where they left the console.
 */
export function usePlaceInSight(section: AgentSectionId, isHidden: boolean) {
  const region = useRef<HTMLDivElement>(null)
  const focused = useRef<HTMLElement>(null)

  // biome-ignore lint/correctness/useExhaustiveDependencies: the section is what has changed
  useLayoutEffect(() => {
    region.current!.scrollIntoView()
  }, [section])
  useLayoutEffect(() => {
    if (isHidden) region.current!.parentElement!.scrollTop = 0
    else focused.current?.focus()
  }, [isHidden])

  return {
    ref: region,
    hidden: isHidden,
    onFocus({ target }: FocusEvent<HTMLElement>) {
      focused.current = target
    },
  }
}
