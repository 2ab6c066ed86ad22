/** Calls that are over, as conversations tell of them. */
export { callRecordSummary, projectCallRecord } from './call-record.ts'
