import { createStore } from '../state/index.ts'

interface TextEditorOptions {
  value: string
  /** Gives the text as it was accepted, which may be shorter, or nothing if it was not. */
  draft(text: string): Promise<string | undefined>
  /** Saves the text. Tells whether that was accepted. */
  save(text: string): Promise<boolean>
}

/** A field whose text the main process holds. It gets every change, but for what is still composed. */
export function createTextEditor({ value, draft, save }: TextEditorOptions) {
  const view = createStore({ text: value, isSending: false, hasFailed: false })
  let isComposing = false
  let lastDraft: ReturnType<typeof draft> | undefined

  async function send(text: string): Promise<void> {
    const sent = draft(text)
    lastDraft = sent
    const accepted = await sent
    // What was typed since then has its own answer.
    if (sent !== lastDraft || isComposing) return
    view.update(accepted === undefined ? { hasFailed: true } : { text: accepted })
  }

  function change(text: string): void {
    if (view.get().isSending) return
    view.update({ text, hasFailed: false })
    if (!isComposing) void send(text)
  }

  return {
    view,
    change,

    /** An input method begins to put something together. */
    compose(): void {
      isComposing = true
    },
    endComposition(text: string): void {
      isComposing = false
      change(text)
    },

    /** Saves what the user sees. */
    async save(): Promise<void> {
      const { text, isSending } = view.get()
      if (isSending || isComposing) return
      view.update({ isSending: true, hasFailed: false })
      const isAccepted = await save(text)
      view.update({ isSending: false, hasFailed: !isAccepted })
    },

    close(): void {
      lastDraft = undefined // late answers are nobody's any more
    },
  }
}
