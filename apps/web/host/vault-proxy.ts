import { type IncomingMessage, type RequestListener, request as requestHttp, type ServerResponse } from 'node:http'
import { request as requestHttps } from 'node:https'
import { isIP } from 'node:net'

/** Headers that speak of one connection, not of the message. */
const CONNECTION_HEADERS = [
  'connection',
  'keep-alive',
  'proxy-connection',
  'te',
  'trailer',
  'transfer-encoding',
  'upgrade',
]

/**
 * Hands requests to a vault server elsewhere. The server trusts what the forwarded headers say of the caller, so
 * they are replaced here and never added to: a caller can't bring an address of its own choice. With `trustProxy`
 * a proxy in front of this host has done that already.
 */
export function createVaultProxy(vaultServer: string, { trustProxy = false } = {}): RequestListener {
  const { protocol, hostname, port } = new URL(vaultServer)
  const send = protocol === 'https:' ? requestHttps : requestHttp
  // Otherwise the certificate would have to carry the name that the browser asked for.
  const servername = isIP(hostname) ? '' : hostname

  return (request, response) => {
    const { method, url: path } = request
    const message = messageHeaders(request)
    // For some methods Node frames a body only when told to. Unframed, the server would read it as further requests.
    if ('transfer-encoding' in request.headers) message['transfer-encoding'] = 'chunked'
    const caller = {
      'x-forwarded-for': request.socket.remoteAddress ?? '',
      'x-forwarded-proto': 'encrypted' in request.socket ? 'https' : 'http',
    }
    const headers = trustProxy ? { ...caller, ...message } : { ...message, ...caller }
    const forwarded = send({ protocol, hostname, port, servername, method, path, headers })
    forwarded.on('response', (answer) => passOn(answer, response))
    forwarded.on('error', () => refuse(response))
    response.on('close', () => forwarded.destroy())
    request.on('error', () => forwarded.destroy())
    request.pipe(forwarded)
  }
}

function messageHeaders({ headers }: IncomingMessage) {
  return Object.fromEntries(Object.entries(headers).filter(([name]) => !CONNECTION_HEADERS.includes(name)))
}

function passOn(answer: IncomingMessage, response: ServerResponse) {
  response.writeHead(answer.statusCode!, messageHeaders(answer))
  answer.on('error', () => response.destroy())
  answer.pipe(response)
}

function refuse(response: ServerResponse) {
  if (response.headersSent) return response.destroy()
  response.writeHead(502, { 'content-type': 'application/json; charset=utf-8', 'cache-control': 'no-store' })
  response.end(JSON.stringify({ error: 'server_unavailable', message: "the vault server can't be reached" }))
}
