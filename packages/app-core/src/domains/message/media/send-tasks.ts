import { AppCoreError } from '../../../lib/index.ts'

/** One file on its way. */
export interface FileSendTask {
  /** Fires when the send shall stop. */
  readonly signal: AbortSignal
  /** Settles with `finish`. */
  readonly done: Promise<void>
  finish(): void
}

interface RunningTask {
  readonly owner: string
  readonly conversationId: string
  readonly controller: AbortController
  readonly task: FileSendTask
}

/** Lets a message be deleted while its file is uploaded. A message has one send at a time. */
export function createMediaSendTasks() {
  const running = new Map<string, RunningTask>()
  const keyOf = (...ids: [owner: string, conversationId: string, messageId: string]) =>
    JSON.stringify(ids)

  function stop(isMeant: (task: RunningTask) => boolean): void {
    for (const task of running.values()) if (isMeant(task)) task.controller.abort()
  }

  return {
    beginFileSend(owner: string, conversationId: string, messageId: string): FileSendTask {
      const key = keyOf(owner, conversationId, messageId)
      if (running.has(key)) {
        throw new AppCoreError('ERR_MEDIA_ALREADY_SENDING', 'the message is on its way')
      }
      const controller = new AbortController()
      const { promise: done, resolve } = Promise.withResolvers<void>()
      const task: FileSendTask = {
        signal: controller.signal,
        done,
        finish() {
          if (running.get(key)?.task === task) running.delete(key)
          resolve()
        },
      }
      running.set(key, { owner, conversationId, controller, task })
      return task
    },

    isSending: (owner: string, conversationId: string, messageId: string): boolean =>
      running.has(keyOf(owner, conversationId, messageId)),

    /** Settles once the send has wound down: until then it may still read its file. */
    stopFileSend(owner: string, conversationId: string, messageId: string): Promise<void> {
      const entry = running.get(keyOf(owner, conversationId, messageId))
      entry?.controller.abort()
      return entry?.task.done ?? Promise.resolve()
    },

    stopConversationFileSends: (owner: string, conversationId: string): void =>
      stop((task) => task.owner === owner && task.conversationId === conversationId),

    stopAllFileSends: (): void => stop(() => true),
  }
}
