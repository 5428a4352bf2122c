import { useMemo, useState } from 'react'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { pageLog } from '#ui/foundation/diagnostics/page-log.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { describeAttachmentFailure } from '#ui/session/composer/attachments/attachment-errors.ts'
import type { ClipboardFileJob } from '#ui/session/composer/attachments/clipboard-files.ts'
import {
  prepareFileAttachment,
  uploadPromptFile,
  type AttachmentUploader,
} from '#ui/session/composer/attachments/uploader.ts'
import type { UploadActivity } from '#ui/session/terminal/notices/terminal-upload-banner.tsx'
import { findCopiedFiles } from './clipboard-paste.ts'

/** Attaches pasted, dropped or copied files to the input line of an agent's program. */
export function useTerminalFiles(sessionId: string, uploader: AttachmentUploader) {
  const { agent } = useBackendClient()
  const [activity, setActivity] = useState<UploadActivity | null>(null)
  const actions = useMemo(() => {
    const target = { kind: 'session', sessionId } as const
    let attaching = 0
    let last = Promise.resolve()

    /** Attaches files one after another, because text for several at once would be mixed on the input line. */
    function attach(jobs: readonly ClipboardFileJob[]): void {
      attaching += 1
      last = last.then(() => attachNow(jobs)).finally(() => (attaching -= 1))
    }
    const toJobs = (files: readonly File[]) =>
      files.map((file) => ({ name: file.name, run: () => prepareFileAttachment(file, target, uploader) }))

    async function attachNow(jobs: readonly ClipboardFileJob[]): Promise<void> {
      setActivity({ count: jobs.length, ...(jobs.length === 1 && { name: jobs[0]!.name }) })
      try {
        const outcomes = await Promise.allSettled(jobs.map((job) => job.run()))
        outcomes.forEach((outcome, place) => {
          if (outcome.status === 'fulfilled') return
          const { name } = jobs[place]!
          toast.error({
            id: `attachment-failed:${sessionId}:${name}`,
            title: translate('chat.terminalMode.attachFailed', { name }),
            message: describeAttachmentFailure(translate, name, outcome.reason),
          })
        })
        const files = outcomes.flatMap((outcome) => (outcome.status === 'fulfilled' ? [outcome.value] : []))
        if (files.length === 0 || (await agent.attachToTerminal(sessionId, files))) return
        throw new Error(translate('chat.terminalMode.attachRefused'))
      } catch (err) {
        pageLog('terminal', 'attaching files failed', { sessionId, err }, 'warn')
        toast.error({
          id: `attachment-failed:${sessionId}`,
          title: translate('chat.terminalMode.attachFailed', { name: jobs.map(({ name }) => name).join(', ') }),
          cause: err,
        })
      } finally {
        setActivity(null)
      }
    }

    return {
      dropFiles: (files: readonly File[]): void => {
        if (files.length > 0) attach(toJobs(files))
      },
      /** Attaches pictures. A held key pastes again and again, so a paste during another one is ignored. */
      pasteImages: (images: readonly File[]): void => {
        if (attaching === 0) attach(toJobs(images))
      },
      /** Attaches copied files; answers false when there are none, so that the text is pasted. */
      pasteClipboardFilesToTerminal: async (): Promise<boolean> => {
        if (attaching > 0) return true
        // Counted before the files are read: on Windows that takes a second or two, in which an impatient person pastes
        // again.
        attaching += 1
        try {
          const jobs = await findCopiedFiles({
            host: getHostBridge(),
            access: uploader.access,
            uploadFile: (file) => uploadPromptFile(file, target, uploader),
          })
          if (!jobs) return false
          attach(jobs)
          return true
        } catch (err) {
          pageLog('terminal', 'reading copied files failed', { sessionId, err }, 'warn')
          return false
        } finally {
          attaching -= 1
        }
      },
    }
  }, [agent, sessionId, uploader])
  return { ...actions, activity }
}
