/** What clients read to find out how they get in. */
import { DPOP_ALGS } from '../../oauth/dpop/proof-key.ts'

/** About the hosted endpoint (RFC 9728). */
export function resourceDocument(resourceUrl: string, issuer: string) {
  // Clients send this address back as the resource of their request, and the consent compares it
  // with the same resourceUrl. The consent also takes a scope that names an approval, which isn't
  // listed here.
  return {
    resource: resourceUrl,
    authorization_servers: [issuer],
    bearer_methods_supported: ['header'],
    scopes_supported: ['mcp'],
    dpop_signing_alg_values_supported: DPOP_ALGS,
  }
}

/** About its authorisation server (RFC 8414). */
export function authorisationServerDocument(issuer: string) {
  // The paths are appended as they are, so the issuer must not end in a slash. It must also equal
  // the iss that the consent adds to its answers, because clients compare the two.
  return {
    issuer,
    authorization_endpoint: `${issuer}/oauth/authorize`,
    token_endpoint: `${issuer}/oauth/token`,
    registration_endpoint: `${issuer}/oauth/register`,
    response_types_supported: ['code'],
    grant_types_supported: ['authorization_code', 'refresh_token'],
    code_challenge_methods_supported: ['S256'],
    token_endpoint_auth_methods_supported: ['none'],
    scopes_supported: ['mcp'],
    client_id_metadata_document_supported: true,
    dpop_signing_alg_values_supported: DPOP_ALGS,
    dpop_bound_access_tokens_supported: true,
    authorization_response_iss_parameter_supported: true,
  }
}
