/*
 * Fills the tooltip of a task's file from two sources: the resource record, which is there at
 * once, and facts that a query reads from the backend. The query result has three states that the
 * rows tell apart: undefined while no answer is there, null when the file is gone, and the facts
 * otherwise. A missing file gets a warning in place of its size and loses its modification time;
 * its path and the time it was added stay.
 */
import { useQuery } from '@tanstack/react-query'
import { useState } from 'react'
import { CodedError } from '#common/server/coded-error.ts'
import type { FileResource } from '#common/tasks/task-resources.ts'
import { formatRelativeTime } from '#common/text/format-date.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { byteSize } from '../byte-size.ts'
import { RowTip } from './session-tip.tsx'

const goneCodes: ReadonlySet<string> = new Set(['ENOENT', 'ENOTDIR'])

/** The size and time of a file; null when it is gone. */
function useFileFacts(path: string, enabled: boolean) {
  const { app } = useBackendClient()
  // The key extends that of the file's view, so invalidating the shorter key refreshes these facts
  // too.
  return useQuery({
    queryKey: [...queryKeys.fileViewOf(path), 'facts'],
    async queryFn() {
      try {
        // Asks for no content, just the metadata that comes with it.
        const { mimeType, totalBytes, mtimeMs } = await app.readFile(path, { start: 0, maxBytes: 0 })
        return { mimeType, totalBytes, mtimeMs }
      } catch (err) {
        // Null is a cached answer, while any other error is rethrown and leaves `data` unset, so a
        // failed connection doesn't show as a missing file.
        if (err instanceof CodedError && goneCodes.has(err.code)) return null
        throw err
      }
    },
    enabled,
    retry: false,
  })
}

/** The tooltip of a task's file. Give the tooltip the size `card`. */
export function FileResourceTip({ resource, title }: { resource: FileResource; title: string }) {
  const t = useTranslation()
  // React calls `Date.now` once, for the first render, so the relative times don't shift while the
  // tooltip is open.
  const [shownAt] = useState(Date.now)
  const { addedAt, description, onDisk, path } = resource
  const { data: facts } = useFileFacts(path, onDisk)
  // Compares with null strictly, because undefined means that the answer is still pending.
  const isGone = !onDisk || facts === null
  const ago = (time: number) => formatRelativeTime(time, false, shownAt, t.locale)
  const type = resource.mimeType ?? facts?.mimeType
  return (
    <RowTip
      tip={{
        title,
        rows: [
          isGone
            ? { value: t('taskDetail.tip.gone'), tone: 'warning' }
            : facts && { label: t('taskDetail.tip.size'), value: byteSize(t, facts.totalBytes) },
          !isGone && facts && { label: t('taskDetail.tip.modified'), value: ago(facts.mtimeMs) },
          type ? { label: t('taskDetail.tip.type'), value: type } : null,
          { label: t('taskDetail.tip.path'), value: path },
          description ? { label: t('taskDetail.tip.description'), value: description } : null,
          { label: t('taskDetail.tip.added'), value: ago(Date.parse(addedAt)) },
        ],
      }}
    />
  )
}
