import { useEffect, useState } from 'react'

const SHOWN_MS = 6000

/** A message that goes by itself. The next one replaces it. */
export function useToast() {
  // An object, so that the same words shown once more stay as long as new ones.
  const [toast, setToast] = useState({ text: '' })

  useEffect(() => {
    if (!toast.text) return
    const timer = setTimeout(() => setToast({ text: '' }), SHOWN_MS)
    return () => clearTimeout(timer)
  }, [toast])

  return { text: toast.text, show: (text: string) => setToast({ text }) }
}
