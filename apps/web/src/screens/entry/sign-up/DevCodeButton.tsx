import { useState } from 'react'

/** Shows the sign-up code of a vault on this computer, which sends no mail. The person still types the code. */
export function DevCodeButton({ readCode }: { readCode: () => Promise<string | null | undefined> }) {
  const [answer, setAnswer] = useState('Show the code')

  async function show() {
    const code = await readCode().catch(() => null)
    setAnswer(code || 'no code found')
  }

  return (
    <button type="button" className="link-quiet" aria-live="polite" onClick={show}>
      {answer}
    </button>
  )
}
