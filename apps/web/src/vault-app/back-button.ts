/**
 * The browser's Back button closes what is open in the vault, one thing at a time: a dialog, then the editor of an item,
 * then the item or the panel. Over the list alone, Back leaves the vault as it leaves any page.
 *
 * For each open thing the browser's history gets an entry, which holds nothing but how many things are open there. When
 * something opens or closes by its own button, the history follows. So Forward reopens nothing, and a page that was
 * reloaded or locked returns to its first entry.
 */
import { backHandlers } from '../ui/back-handlers.ts'
import type { App } from './app.ts'
import { closeEditor, closePanel, placesOverList } from './open-vault/selection.ts'

/** Returns a function that stops listening. */
export function followBackButton(app: App): () => void {
  /** The page goes back to an earlier entry by itself, which isn't the person's Back. */
  let isReturning = false
  let timer: ReturnType<typeof setTimeout> | undefined

  const openThings = () => placesOverList(app.state.get()) + backHandlers.get().length
  const thingsAtEntry = () => Number(history.state?.openThings ?? 0)

  function follow() {
    if (isReturning) return
    const tooMany = thingsAtEntry() - openThings()
    isReturning = tooMany > 0
    if (isReturning) history.go(-tooMany)
    while (thingsAtEntry() < openThings()) history.pushState({ openThings: thingsAtEntry() + 1 }, '')
  }

  /** One action often closes a thing and opens another. In a page that was left, the timer waits until its return. */
  function followSoon() {
    clearTimeout(timer)
    timer = setTimeout(follow)
  }

  function onPopState() {
    if (!isReturning && thingsAtEntry() < openThings()) closeInnermost(app)
    isReturning = false
    followSoon()
  }

  const stops = [app.state.subscribe(followSoon), backHandlers.subscribe(followSoon)]
  window.addEventListener('popstate', onPopState)
  followSoon()
  return () => {
    for (const stop of stops) stop()
    window.removeEventListener('popstate', onPopState)
    clearTimeout(timer)
  }
}

function closeInnermost(app: App) {
  const closeDialog = backHandlers.get().at(-1)
  if (closeDialog) closeDialog()
  else if (app.state.get().open.editing) closeEditor(app)
  else closePanel(app)
}
