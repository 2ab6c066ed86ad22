/*
 * Takes a forward from the choice of targets to the retry for those who missed it. The outer
 * component owns the search, and the inner one draws the picker or the result, depending on the
 * forward's status. One search serves both, so the people found while choosing can still be named
 * in the result.
 */
import type { UiLocale } from '@quorl/ui-shared/i18n'
import { useEffect, useMemo, useState } from 'react'
import { useController, useStore } from '../state/index.ts'
import { createForwardSearch, type ForwardState, type TargetSource } from './forward-search.ts'
import { forwardLabels } from './forward-text.ts'
import { MessageForwardDialog } from './message-forward-dialog.tsx'
import { MessageForwardResult } from './message-forward-result.tsx'

interface ForwardTargetsDialogProps {
  /** As it was told last. Each new record says that the targets may have changed. */
  forward: ForwardState
  thread: TargetSource
  locale: UiLocale
  /** A selector of where the focus goes if what had it before is gone. */
  returnFocus?: string
  onSubmit: (targetIds: readonly string[]) => void
  onRetry: (batchId: string) => void
  onClose: () => void
}

/** Forwards something, from the choice of its targets to those who did not get it. */
export function ForwardTargetsDialog(props: ForwardTargetsDialogProps) {
  const search = useController(() => createForwardSearch(props.thread))
  // Nothing is drawn until there is a search, so Dialog can rely on having one.
  return search && <Dialog {...props} search={search} />
}

interface DialogProps extends ForwardTargetsDialogProps {
  search: ReturnType<typeof createForwardSearch>
}

function Dialog({ forward, locale, returnFocus, search, onSubmit, onRetry, onClose }: DialogProps) {
  const { query, results, known, chosen } = useStore(search.view)
  const labels = useMemo(() => forwardLabels(locale), [locale])
  // The status is "sending" for a first attempt and for a retry alike, and this tells them apart.
  // It stays true for as long as the dialog is mounted.
  const [isRetried, setIsRetried] = useState(false)
  useEffect(() => {
    // Makes the first load, and runs again for each new record even if its status is the same.
    // Once sending has begun the list is left alone.
    if (forward.status === 'choosing') search.refresh()
  }, [forward, search])

  // A first attempt goes from "choosing" to "sending" in the picker. After "partial-failure" the
  // result is shown, and a retry keeps it there while "sending" comes round again.
  if (forward.status === 'partial-failure' || (forward.status === 'sending' && isRetried)) {
    return (
      <MessageForwardResult
        batchId={forward.batchId}
        items={forward.items}
        targets={known}
        retrying={forward.status === 'sending'}
        labels={labels.result}
        locale={locale}
        returnFocus={returnFocus}
        onClose={onClose}
        onRetry={(batchId) => {
          // Set before the retry goes out, so the picker does not come back in between.
          setIsRetried(true)
          onRetry(batchId)
        }}
      />
    )
  }
  return (
    <MessageForwardDialog
      results={results}
      known={known}
      chosen={chosen}
      query={query}
      submitting={forward.status !== 'choosing'}
      labels={labels.picker}
      locale={locale}
      returnFocus={returnFocus}
      onQueryChange={search.search}
      onToggle={search.toggle}
      onClose={onClose}
      onSubmit={onSubmit}
    />
  )
}
