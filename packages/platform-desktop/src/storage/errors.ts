/*
 * Gives failures of the storage a class that `instanceof` can tell apart.
 */
import { CodeError } from '../lib/index.ts'

export class DesktopStorageError extends CodeError {
  override readonly name = 'DesktopStorageError'
}
