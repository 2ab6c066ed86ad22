/**
 * Takes the place of a global that React looks for before it makes a channel to send itself messages:
 * the engine would keep one of these, and all that it knows of the event, for each key and click.
 */
export const setImmediate = (task: () => void): void =>
  void scheduler.postTask(task).catch(reportError)
