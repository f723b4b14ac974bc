import { useState } from 'react'

/** Whether the dock lists the collections. Calm mode hides them, until the person decides otherwise. */
export function useCollectionsOpen(isCalm: boolean) {
  const [choice, setChoice] = useState({ isCalm, isOpen: !isCalm })
  const isOpen = choice.isCalm === isCalm ? choice.isOpen : !isCalm
  return { isOpen, toggle: () => setChoice({ isCalm, isOpen: !isOpen }) }
}
