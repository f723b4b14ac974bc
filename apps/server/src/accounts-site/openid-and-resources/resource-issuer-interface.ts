/** What the OpenID Connect provider needs of the issuer of resource tokens, which are served at its endpoints. */
import type { Answer } from '../../http/answers.ts'
import type { OAuthRequest, OAuthRoute } from './oauth-context.ts'
import type { Parameters } from './parameters.ts'

/** The form fields that the token endpoint reads while there are no resource tokens. */
export const OWN_TOKEN_KEYS = [
  'grant_type',
  'code',
  'redirect_uri',
  'code_verifier',
  'client_id',
  'client_secret',
] as const

export const RESOURCE_TOKEN_KEYS = ['refresh_token', 'resource', 'scope'] as const

export const TOKEN_KEYS = [...OWN_TOKEN_KEYS, ...RESOURCE_TOKEN_KEYS] as const

export type TokenParameters = Parameters<(typeof TOKEN_KEYS)[number]>

export interface ResourceIssuer<Client = unknown> {
  /** The routes that the provider serves only while there are resource tokens. */
  routes: readonly OAuthRoute[]
  /** These fields replace the provider's own fields of the same names in its discovery document. */
  discoveryFields: () => Readonly<Record<string, unknown>>
  /** Returns the client that registered itself under this id, or null when the id is unknown or has expired. */
  dynamicClient: (id: string) => Client | null
  authorize(asked: OAuthRequest, client: Client): Answer | Promise<Answer>
  /** `basic`: the client sent credentials in the `Authorization` header. */
  token(client: Client, parameters: TokenParameters, basic: boolean): Answer | Promise<Answer>
}
