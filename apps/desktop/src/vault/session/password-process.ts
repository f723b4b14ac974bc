/** The process that `password-work.ts` starts for one computation. */
import { type PasswordWork, passwordWork } from './password-work.ts'

process.once('message', async (asked: { name: keyof PasswordWork; question: [never, never, never] }) => {
  const answer = await passwordWork[asked.name](...asked.question)
  process.send?.({ answer }, () => process.disconnect())
})
