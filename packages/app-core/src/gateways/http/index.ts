/** How the services are spoken to: requests with a time limit, errors with a code. */
export { createExchange, type Exchange } from './exchange.ts'
export { buildUrl, createJsonClient, JSON_HEADERS, type JsonClient } from './json-client.ts'
export { createLanes, type Lanes } from './lanes.ts'
export { codeOfStatus, ServiceError } from './service-error.ts'
