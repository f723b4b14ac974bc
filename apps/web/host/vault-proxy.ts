import {
  type IncomingMessage,
  type OutgoingHttpHeaders,
  type RequestListener,
  request as requestHttp,
  type ServerResponse,
} from 'node:http'
import { request as requestHttps } from 'node:https'
import { isIP } from 'node:net'

/** Headers about a single connection, which aren't passed on with the message. */
const CONNECTION_HEADERS = [
  'connection',
  'keep-alive',
  'proxy-connection',
  'te',
  'trailer',
  'transfer-encoding',
  'upgrade',
]

/** Writes an answer of the vault server to whoever has asked. */
export type PassOn = (answer: IncomingMessage, response: ServerResponse) => void

interface ProxyOptions {
  trustProxy?: boolean
  passOn?: PassOn
}

/**
 * Passes requests on to a vault server elsewhere. That server trusts what the `x-forwarded-` headers say about the
 * caller, so this host replaces them: no caller can choose its own address. With `trustProxy` they are kept, since a
 * proxy in front of this host has already set them.
 */
export function createVaultProxy(
  vaultServer: string,
  { trustProxy = false, passOn = passAllOn }: ProxyOptions = {},
): RequestListener {
  const { protocol, hostname: name, port } = new URL(vaultServer)
  // A URL has brackets around an IPv6 address, and a connection must not.
  const hostname = name.replace(/^\[|\]$/g, '')
  const send = protocol === 'https:' ? requestHttps : requestHttp
  // Node would otherwise expect a certificate for the `host` header, the name that the browser asked for.
  const servername = isIP(hostname) ? '' : hostname

  return (request, response) => {
    const { method, url: path } = request
    const message = messageHeaders(request)
    // For some methods Node frames a body only when told to. The server would read an unframed body as more requests.
    if ('transfer-encoding' in request.headers) message['transfer-encoding'] = 'chunked'
    const caller = {
      'x-forwarded-for': request.socket.remoteAddress ?? '',
      'x-forwarded-proto': 'encrypted' in request.socket ? 'https' : 'http',
    }
    const headers = trustProxy ? { ...caller, ...message } : { ...message, ...caller }
    const forwarded = send({ protocol, hostname, port, servername, method, path, headers })
    forwarded.on('response', (answer) => {
      if (answer.statusCode! < 200) return refuse(answer)
      passOn(answer, response)
    })
    forwarded.on('upgrade', refuse)
    forwarded.on('error', () => answerRefusal(response))
    response.on('close', () => forwarded.destroy())
    request.on('error', () => forwarded.destroy())
    request.pipe(forwarded)

    /** No such status ends an answer, and Node refuses to write the ones below 100. */
    function refuse({ socket }: IncomingMessage) {
      answerRefusal(response)
      socket.destroy()
    }
  }
}

function messageHeaders({ headers }: IncomingMessage) {
  return Object.fromEntries(Object.entries(headers).filter(([name]) => !CONNECTION_HEADERS.includes(name)))
}

/** Passes on the whole answer, with other headers if there are any. */
export function passAllOn(
  answer: IncomingMessage,
  response: ServerResponse,
  headers: OutgoingHttpHeaders = messageHeaders(answer),
) {
  response.writeHead(answer.statusCode!, headers)
  answer.on('error', () => response.destroy())
  answer.pipe(response)
}

function answerRefusal(response: ServerResponse) {
  if (response.headersSent) return response.destroy()
  response.writeHead(502, { 'content-type': 'application/json; charset=utf-8', 'cache-control': 'no-store' })
  response.end(JSON.stringify({ error: 'server_unavailable', message: "the vault server can't be reached" }))
}
