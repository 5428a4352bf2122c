import { isInlineAttachment, isPromptAttachment, type PromptAttachment } from '#common/session/attachments.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { materializeInlineAttachment } from '#backend/storage/attachments/attachment-files.ts'

/**
 * Reads the attachments of a prompt that was being handed over when the back end went away. `flags.converted` is set
 * when an older record became a file, so that the caller stores the new form.
 */
export function readSteeringAttachments(
  value: unknown,
  sessionId: string,
  attachmentRoot: () => string,
  logger: ScopedLogger,
  flags: { converted: boolean },
): PromptAttachment[] {
  if (!Array.isArray(value)) throw new Error('Invalid recovered steering attachments')
  return value.flatMap((attachment: unknown) => {
    if (isPromptAttachment(attachment)) return [attachment]
    if (!isInlineAttachment(attachment)) throw new Error('Invalid recovered steering attachments')
    try {
      const converted = materializeInlineAttachment(attachmentRoot(), sessionId, attachment)
      flags.converted = true
      return [converted]
    } catch (err) {
      logger.warn('legacy steering attachment materialize failed', { sessionId, err })
      return []
    }
  })
}
