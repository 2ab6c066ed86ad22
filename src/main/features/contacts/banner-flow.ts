/*
 * Connects the stranger offer of one chat to the window that shows it. Changes of the data run
 * through `update`, which publishes the new state, ends the flow or reports an error. The one
 * command goes through `dismiss`, under the owner's session.
 */
import type { AppCore } from '@quorl/app-core/api'
import { hasCode, singleFlight } from '@quorl/app-core/lib'
import type { ContactBannerCommand } from '../../../bridge/contacts/index.ts'
import type { DesktopSession } from '../../../bridge/index.ts'
import type { DesktopOwner } from '../../account/owner/index.ts'
import {
  createFlowState,
  type FormFlow,
  type FormHandle,
  failure,
  type WindowController,
} from '../../ipc/index.ts'
import type { StrangerBannerView } from './banner-data.ts'
import { BANNER_FAILURES, REVOKING, reportingCodeOf } from './failures.ts'
import { whileInForeground } from './foreground.ts'

export interface ContactBannerOptions {
  readonly owner: Pick<DesktopOwner<AppCore>, 'use'>
  readonly session: DesktopSession
  readonly banner: StrangerBannerView
  readonly window: Pick<WindowController, 'subscribe'>
  readonly handle: FormHandle
}

const codeOf = reportingCodeOf(BANNER_FAILURES)

/** The offer above one chat. */
export function createContactBanner(options: ContactBannerOptions): FormFlow<ContactBannerCommand> {
  const { owner, session, banner, window, handle } = options
  // This first read isn't guarded: where it fails, no flow comes into being. Later failures are
  // dealt with in `update`.
  const flow = createFlowState(session, banner.read(), handle.emit)

  function update(): void {
    try {
      flow.publish(banner.read())
    } catch (error) {
      // Codes in `REVOKING` end the flow. Any other is reported, and the state published last
      // stays.
      if (hasCode(error, ...REVOKING)) flow.invalidate()
      else handle.emit({ kind: 'error', error: { code: codeOf(error) } })
    }
  }

  const dismiss = singleFlight<void, void>(() => owner.use(session, banner.dismiss))

  return {
    snapshot() {
      // Reads again first, so that the snapshot doesn't depend on a change having been noticed.
      update()
      handle.assertForm()
      return flow.snapshot()
    },

    start() {
      flow.onClose(
        whileInForeground(window, () => {
          // Subscribes before it reads, so no change can slip in between the two.
          const release = banner.subscribe(update)
          update()
          return release
        }),
      )
    },

    async execute(requestId) {
      try {
        await dismiss()
        // The form may have gone while the dismissal was being saved; then the answer is a
        // failure, though the dismissal itself stands.
        handle.assertForm()
        return { ok: true, value: { outcome: 'accepted', requestId } }
      } catch (error) {
        return failure(codeOf(error, 'ERR_CONTACT_BANNER_SAVE'))
      }
    },

    close: flow.close,
  }
}
