/** Records stand here as clients sent them: in the JSON mapping, bytes in base64. */
export type Json = Record<string, unknown>
