/** Loads the hash for one input, for two inputs, and so on up to sixteen. */
declare const tables: readonly (() => (inputs: readonly bigint[]) => bigint)[]
export = tables
