import type { ChatObservers } from '#backend/agents/sessions/manager/manager-ports.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { createFileChangeNotifier } from '#backend/repos/library/file-change-notifier.ts'
import type { WriteAttribution } from '#backend/repos/session-hooks/write-attribution.ts'
import { createOpenFileWatch } from '#backend/repos/watch/open-files.ts'
import type { ServiceContext } from '../services.ts'

/** Tells pages about changed files: those that they show, and those that agents change through us. */
export function followFileChanges(
  { logger, onRelease }: ServiceContext,
  { events, writeAttribution }: { events: BackendEventEmitter; writeAttribution: WriteAttribution },
) {
  const writerOf = (path: string) => writeAttribution.lastWriter(path)
  const fileWatch = createOpenFileWatch({ events, logger: logger.child('files'), writerOf })
  onRelease(() => fileWatch.dispose())
  const notifier = createFileChangeNotifier((change) => events.emit('git-changed', change))
  onRelease(() => notifier.dispose())

  const onFileWrite: ChatObservers['onFileWrite'] = ({ worktreePath }, realPath, givenPath) => {
    // Through a link, the file has two names in the worktree, or only one of them lies there.
    for (const path of new Set([realPath, givenPath])) if (worktreePath && path) notifier.notify(worktreePath, path)
  }
  return { fileWatch, onFileWrite }
}
