/** Where the time of a long catch-up goes. */
export interface ReceiveTiming {
  timed<T>(phase: string, step: () => Promise<T>): Promise<T>
  addSyncMs(phase: string, ms: number): void
  lockTimer(): { entered(): void }
  noteTimeline(kind: 'lockIn' | 'lockOut'): void
  countSync(kind: 'keys', count: number): void
  bumpSync(name: string, count?: number): void
  noteWrapIndex(position: number): void
  /** How many message keys a session keeps for messages on their way. */
  noteSkipped(count: number): void
}
