/** What the two sides of a conversation tell each other about its messages. */
export {
  createReceiptDiagnostics,
  type ReceiptDiagnostics,
  receiptFailure,
} from './diagnostics.ts'
export {
  createReceiptDispatcher,
  type ReceiptDispatcher,
  type ReceiptDispatcherPorts,
} from './dispatcher.ts'
export {
  type ExclusionState,
  isExcluded,
  type ReceiptCache,
  resolveReceiptApply,
} from './exclusions.ts'
export {
  createReceiptLedger,
  type ReceiptDatabase,
  type ReceiptKind,
  type ReceiptLedger,
  type ReceiptLedgerPorts,
} from './ledger.ts'
export {
  type DecodedReceipt,
  decodeGroupReceipt,
  decodeReceipt,
  decodeText,
  type Exclusions,
  encodeReceipt,
  frameText,
  type ReceiptMark,
  type SeqRange,
} from './receipt-body.ts'
