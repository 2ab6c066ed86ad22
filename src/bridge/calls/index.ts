/** Calls that are over, as conversations tell of them. */
export { type CallRecordView, callRecordSummary, projectCallRecord } from './call-record.ts'
