/** What a service answers to a request that it does not accept. Nothing has changed then. */
export class Refusal extends Error {
  override readonly name = 'Refusal'
  readonly status: number
  readonly code: string

  constructor(status: number, code: string, detail = code) {
    super(detail)
    this.status = status
    this.code = code
  }
}

export const badRequest = (why: string): Refusal => new Refusal(400, 'ERR_BAD_REQUEST', why)
