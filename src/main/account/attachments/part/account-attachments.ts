import { createMediaGateway } from '@quorl/app-core/gateways'
import type { PartPorts } from '../../pipeline/index.ts'
import { type AttachmentMediaPorts, createAttachmentMedia } from '../attachment-media.ts'

export type AttachmentFiles = Pick<AttachmentMediaPorts, 'fetch' | 'parent'>

/** For whatever sends or shows files: the part that makes them stands before it. */
export function createAccountAttachments(
  { data, services, work }: PartPorts,
  files: AttachmentFiles,
) {
  const { presignMedia } = createMediaGateway({ ...services.services.json, ...services.device })
  const attachmentMedia = createAttachmentMedia({
    ...files,
    account: data.accountDid,
    work,
    presignMedia,
  })
  data.install({ attachmentMedia })
  return attachmentMedia
}
