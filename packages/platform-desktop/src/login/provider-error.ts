const KNOWN = [
  'access_denied',
  'invalid_request',
  'invalid_client',
  'invalid_grant',
  'invalid_scope',
  'unauthorized_client',
  'unsupported_grant_type',
  'unsupported_response_type',
  'server_error',
  'temporarily_unavailable',
  'interaction_required',
  'login_required',
  'consent_required',
]

/** Codes reach the log and the page, so only those of the standards pass. */
export const providerCode = (error: unknown): string =>
  KNOWN.find((code) => code === error) ?? 'other_provider_error'
