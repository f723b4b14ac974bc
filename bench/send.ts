import { type Agent, type IncomingMessage, request } from 'node:http'

export interface Sent {
  /** Keeps the connections. */
  agent: Agent
  port: number
  method: string
  path: string
  headers: Record<string, string>
  body?: string
  /** For a request that the server has to refuse. */
  isForbidden?: boolean
}

/** Sends a request and returns its answer, whose body the caller has to read. Fails when the server answers otherwise. */
export function send({ body, isForbidden, ...options }: Sent): Promise<IncomingMessage> {
  return new Promise((resolve, reject) => {
    const sent = request({ host: '127.0.0.1', ...options }, (response) => {
      const { statusCode = 0 } = response
      if (isForbidden ? statusCode === 403 : statusCode < 300) return resolve(response)
      response.resume()
      reject(new Error(`HTTP ${statusCode}`))
    })
    sent.on('error', reject).end(body)
  })
}
