/** Keeps the questions of other agents in sight when one agent asks without end. */
import type { Question } from './QuestionCard.tsx'

/** Agents that do ordinary work have fewer questions open at once. */
export const MOST_OF_ONE = 10

const agentOf = ({ request, approval }: Question) => (request ?? approval).agentId

/** Returns the questions with those of agents that ask too much at the end. */
export function crowdsLast(questions: readonly Question[]): Question[] {
  const byAgent = Map.groupBy(questions, agentOf)
  const isCrowd = (question: Question) => byAgent.get(agentOf(question))!.length > MOST_OF_ONE
  return [...questions.filter((question) => !isCrowd(question)), ...questions.filter(isCrowd)]
}

/** Returns the first questions of each agent, `most` at most, and always the one that the address names. */
export function fewOfEach(questions: readonly Question[], most: number, namedId?: string | null): Question[] {
  const counts = new Map<string, number>()
  return questions.filter((question) => {
    const count = (counts.get(agentOf(question)) ?? 0) + 1
    counts.set(agentOf(question), count)
    return count <= most || question.id === namedId
  })
}
