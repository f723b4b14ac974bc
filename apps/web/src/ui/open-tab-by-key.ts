import type { KeyboardEvent } from 'react'

/**
 * For the `onKeyDown` of a tab list that holds nothing but its tabs. The left and right arrows go round, Home and End go
 * to the ends. The tab that gets the focus opens at once.
 */
export function openTabByKey(event: KeyboardEvent<HTMLElement>) {
  const tabs = [...event.currentTarget.children] as HTMLElement[]
  const current = tabs.findIndex((tab) => tab.ariaSelected === 'true')
  const { length } = tabs
  const next = { ArrowRight: current + 1, ArrowLeft: current - 1 + length, Home: 0, End: length - 1 }[event.key]
  if (next === undefined) return
  event.preventDefault()
  const tab = tabs[next % length]!
  tab.click()
  tab.focus()
}
