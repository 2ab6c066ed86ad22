// The pieces that forms are made of, over made-up people and pictures, for trying them in a browser.
import { shellAsset } from '@quorl/ui-shared/assets'
import type { UiLocale } from '@quorl/ui-shared/i18n'
import { useState } from 'react'
import type {
  AvatarCatalogEntry,
  AvatarsClient,
  BridgeResult,
  Page,
} from '../../../bridge/index.ts'
import { mountRenderer } from '../../start/mount.tsx'
import { createPagedSearch, useStore } from '../../state/index.ts'
import '../../workspace/desktop-shell.css'
import {
  AvatarCatalog,
  createAvatarChooser,
  createToasts,
  DesktopDialog,
  DialogToast,
  ProfileAvatar,
  SearchList,
} from '../index.ts'

const people = Array.from({ length: 75 }, (_, index) => `Person ${index + 1}`)
const PICTURES = ['groupInfoAvatar', 'groupInfoPrivacyAvatar'] as const
const pictures: AvatarCatalogEntry[] = ['Animals', 'Clay'].flatMap((name, kind) =>
  Array.from({ length: 7 }, (_, index) => ({
    id: `${name}-${index}`,
    displayUrl: shellAsset(PICTURES[kind]).src,
    category: { id: name, name },
  })),
)

const failure = { ok: false, error: { code: 'ERR_MADE_UP' } } as const
const answer = <T,>(value: T): BridgeResult<T> => (madeUp.fails ? failure : { ok: true, value })

declare global {
  /** For whoever drives the page. After `hold`, no search is answered until `release`. */
  var madeUp: { fails: boolean; asked: string[]; hold(): void; release(): void }
}
let turn = Promise.withResolvers<void>()
globalThis.madeUp = {
  fails: false,
  asked: [],
  hold() {
    turn = Promise.withResolvers()
  },
  release: () => turn.resolve(),
}
madeUp.release()

const search = createPagedSearch(async ({ query, cursor }): Promise<BridgeResult<Page<string>>> => {
  madeUp.asked.push(`${query}:${cursor ?? ''}`)
  await turn.promise
  const start = Number(cursor ?? 0)
  const found = people.filter((name) => name.includes(query))
  const end = start + 30
  return answer({
    items: found.slice(start, end),
    nextCursor: end < found.length ? String(end) : null,
  })
})

const toasts = createToasts()
const avatars: AvatarsClient = {
  catalog: async () => answer(pictures),
  pick: async () => answer({ kind: 'cancelled' }),
  release: async () => answer(undefined),
}
const chooser = createAvatarChooser({
  ask: (operation) => operation({ avatars }),
  select: async () => true,
  failed: (code) => toasts.show(code),
})

interface DialogProps {
  locale: UiLocale
  onClose: () => void
}

function People({ locale, onClose }: DialogProps) {
  const { query, rows } = useStore(search.view)
  const [selected, setSelected] = useState<readonly string[]>([])
  const toggle = (name: string) =>
    setSelected(
      selected.includes(name) ? selected.filter((other) => other !== name) : [...selected, name],
    )
  return (
    <DesktopDialog
      title="Select members"
      titleAside={<bdo dir="ltr">{selected.length}/499</bdo>}
      closeLabel="Close"
      locale={locale}
      className="tall"
      initialFocus="input"
      secondary={{ label: 'Cancel', onPress: onClose }}
      primary={{
        label: 'Next',
        disabled: selected.length === 0,
        onPress: () => toasts.show(`${selected.length} selected`),
      }}
      onClose={onClose}
    >
      <SearchList
        labels={{
          search: 'Search DID / username',
          list: 'Contacts',
          loading: 'Loading…',
          failed: "Couldn't load · Retry",
          empty: 'No contacts yet',
          noResults: (text) => `No contacts match “${text}”`,
        }}
        query={query}
        rows={rows}
        onSearch={(text) => void search.search(text)}
        onReachEnd={() => void search.more()}
      >
        {(names) =>
          names.map((name) => (
            // biome-ignore lint/a11y/useSemanticElements: like the rows of the real lists
            <button
              key={name}
              type="button"
              role="checkbox"
              aria-checked={selected.includes(name)}
              tabIndex={-1}
              onClick={() => toggle(name)}
            >
              <ProfileAvatar size={36} />
              {name} {selected.includes(name) && '✓'}
            </button>
          ))
        }
      </SearchList>
      <DialogToast toasts={toasts} locale={locale} />
    </DesktopDialog>
  )
}

function Pictures({ locale, onClose }: DialogProps) {
  const { catalog } = useStore(chooser.view)
  const [selectedId, setSelectedId] = useState('Clay-1')
  return (
    <DesktopDialog
      title="Choose photo"
      back={{ label: 'Back', onPress: onClose }}
      closeLabel="Close"
      locale={locale}
      initialFocus=".avatar-catalog"
      secondary={{ label: 'Cancel', onPress: onClose }}
      primary={{ label: 'Set as photo', onPress: onClose }}
      onClose={onClose}
    >
      <AvatarCatalog
        catalog={catalog}
        selectedId={selectedId}
        size={56}
        labels={{
          list: 'Photos',
          loading: 'Loading…',
          retry: "Couldn't load · Retry",
          category: (name) => name,
          option: (name, position) => `${name} ${position}`,
        }}
        onSelect={setSelectedId}
        onRetry={() => void chooser.open()}
      />
    </DesktopDialog>
  )
}

function Forms() {
  const [open, setOpen] = useState<'people' | 'pictures'>()
  const locale = new URLSearchParams(location.search).get('account') === 'ar' ? 'ar' : 'en'
  const onClose = () => setOpen(undefined)
  return (
    <div className="desktop-shell">
      <style>{'.tall { block-size: 588px }'}</style>
      <button
        type="button"
        onClick={() => {
          setOpen('people')
          void search.search('')
        }}
      >
        people
      </button>
      <button
        type="button"
        onClick={() => {
          setOpen('pictures')
          void chooser.open()
        }}
      >
        pictures
      </button>
      {open === 'people' && <People locale={locale} onClose={onClose} />}
      {open === 'pictures' && <Pictures locale={locale} onClose={onClose} />}
    </div>
  )
}

mountRenderer(<Forms />)
