import { type UseReservation, UseResultUnknownError } from '@orvane-tavra/agent-broker'
import { ApiRequestError } from '../api/index.ts'

/**
 * Waits for the server's answer to a reservation. Only a refusal with the server's own code tells that no use was spent.
 * After any other failure the answer may have been lost on its way here, and the use may have been counted.
 */
export async function reservationAnswer<Answer extends UseReservation>(asked: Promise<Answer>): Promise<Answer> {
  try {
    return await asked
  } catch (error) {
    if (error instanceof ApiRequestError && error.status < 500 && error.code) throw error
    throw new UseResultUnknownError({ cause: error })
  }
}
