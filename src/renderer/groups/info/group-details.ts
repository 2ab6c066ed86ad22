import type { ChatScope } from '../../../bridge/chat/index.ts'
import type { GroupExit } from '../../../bridge/groups/index.ts'
import { createStore, latest } from '../../state/index.ts'
import type { OpenWorkspace } from '../../workspace/index.ts'
import {
  createJoinRequests,
  type JoinRequests,
  membersText,
  requestCount,
} from '../members/index.ts'
import { canOpenJoinRequests, createGroupInfo, type GroupInfo } from './group-info.ts'
import { type GroupInfoLabels, groupInfoText } from './group-info-text.ts'
import { createGroupNotes } from './group-notes.ts'

interface GroupDetailsView {
  /** Of the open panel. */
  readonly info?: GroupInfo
  /** Missing where joining needs nobody's consent. */
  readonly requests?: JoinRequests
  /** How many want to join, as far as it is known. */
  readonly requestCount?: number
  /** The user decides about them just now. */
  readonly isDeciding: boolean
  /** The user is about to leave the group, or to dissolve it. */
  readonly exit?: GroupExit['kind']
}

const NO_REQUESTS = { requestCount: undefined, isDeciding: false }

export type GroupDetails = ReturnType<typeof createGroupDetails>

/** What there is to know of the group whose chat is open, and what its panel leads to. */
export function createGroupDetails(workspace: OpenWorkspace, scope: ChatScope) {
  const { bridge, locale, onError, onNotice } = workspace
  const { desktopGroups, desktopGroupManagement } = bridge
  const view = createStore<GroupDetailsView>({ isDeciding: false })
  const labels: GroupInfoLabels = groupInfoText(locale)

  function openRequests(): JoinRequests {
    const requests = createJoinRequests({
      open: desktopGroupManagement.members,
      scope,
      fullText: membersText(locale).fullForRequest,
      onError,
    })
    requests.view.subscribe(() => {
      if (view.get().requests !== requests) return
      const state = requests.view.get()
      view.update({ requestCount: requestCount(state), isDeciding: state.isOpen })
    })
    return requests
  }

  /** Those who want to join are counted while the panel is open. */
  function followRequests(): void {
    const { info, requests } = view.get()
    const data = info?.view.get().data
    const profile = data && latest(data.profile)
    const isAsked = profile && canOpenJoinRequests(profile)
    if (Boolean(isAsked) === Boolean(requests)) return
    requests?.close()
    view.update({ requests: isAsked ? openRequests() : undefined, ...NO_REQUESTS })
  }

  function closePanel(): void {
    const { info } = view.get()
    if (!info) return
    view.update({ info: undefined }) // the way out of the group goes on without it
    info.close()
    followRequests()
  }

  function openPanel(): void {
    const open = desktopGroups.info
    const info = createGroupInfo({ open, scope, labels, onClose: closePanel, onError, onNotice })
    view.update({ info })
    info.view.subscribe(followRequests)
  }

  const notes = createGroupNotes({ open: desktopGroupManagement.notes, scope })

  return {
    scope,
    labels,
    view,
    notes,
    toggle: () => (view.get().info ? closePanel() : openPanel()),
    closePanel,
    askToExit: (exit: GroupExit['kind']) => view.update({ exit }),
    cancelExit: () => view.update({ exit: undefined }),
    close() {
      closePanel()
      notes.close()
    },
  }
}
