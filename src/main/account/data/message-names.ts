import type { SentText } from '@quorl/app-core/domains/message'

declare const named: unique symbol

/** What windows call a message: by the id that it was first known by. It gets another as it leaves. */
export type MessageName = string & { readonly [named]: true }

/** That under which a message is stored, sent and deleted. No name will do. */
export type RowId = string & { readonly [named]?: never }

export type MessageNames = ReturnType<typeof createMessageNames>

/** Whoever holds a name need not know that its message has left, nor how often. */
export function createMessageNames() {
  const ids = new Map<string, string>()
  const names = new Map<string, string>()
  /** Also of a name: where two rows have become one, that of the other leads to the one that is left. */
  const shownAs = (id: RowId | MessageName) => (names.get(id) ?? id) as MessageName

  return {
    shownAs,

    /** Where the account's own copy was there first, that is now called by the name of the one that left. */
    noteSent({ rowId, id }: SentText): void {
      const name = shownAs(rowId)
      ids.set(name, id)
      names.set(id, name)
    },

    /** Also of a name that another window or a draft has kept. */
    idOf: (name: string): string => ids.get(shownAs(name)) ?? name,
  }
}
