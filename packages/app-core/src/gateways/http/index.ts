/** How the services are spoken to: requests with a time limit, errors with a code. */
export { baseUrl, DEFAULT_PORT, hostOf } from './addresses.ts'
export { createExchange, type Exchange, type ExchangeOptions, fetchText } from './exchange.ts'
export { createJsonClient, JSON_HEADERS, type JsonClient } from './json-client.ts'
export { createLanes, type Lanes } from './lanes.ts'
export { codeOfStatus, ServiceError, strangeAnswer } from './service-error.ts'
