/*
 * Builds the provider's metadata as a plain object, with each address made by appending a path to
 * the issuer. The issuer therefore can't end in a slash, which `createOidcProvider` ensures by
 * demanding an exact origin.
 */
import { OIDC_SCOPES } from '../clients/entries.ts'
import type { ResourceIssuer } from '../openid-and-resources/resource-issuer-interface.ts'

/** What relying parties read to find out how this provider works (OpenID Connect Discovery 1.0). */
export function discoveryDocument(issuer: string, resources: ResourceIssuer | null) {
  // The response types, challenge methods and prompts repeat what `readAuthorizationRequest`
  // accepts, so change both together. Fields from `resources` come last and win over equal names;
  // null adds none.
  return {
    issuer,
    authorization_endpoint: `${issuer}/oidc/authorize`,
    token_endpoint: `${issuer}/oidc/token`,
    jwks_uri: `${issuer}/oidc/jwks`,
    userinfo_endpoint: `${issuer}/oidc/userinfo`,
    response_types_supported: ['code'],
    response_modes_supported: ['query'],
    grant_types_supported: ['authorization_code'],
    subject_types_supported: ['public'],
    id_token_signing_alg_values_supported: ['RS256'],
    token_endpoint_auth_methods_supported: ['client_secret_post', 'client_secret_basic'],
    code_challenge_methods_supported: ['S256'],
    scopes_supported: OIDC_SCOPES,
    claims_supported: ['iss', 'sub', 'aud', 'exp', 'iat', 'auth_time', 'nonce', 'email', 'email_verified'],
    prompt_values_supported: ['none', 'login'],
    claims_parameter_supported: false,
    request_parameter_supported: false,
    request_uri_parameter_supported: false,
    ...resources?.discoveryFields(),
  }
}
