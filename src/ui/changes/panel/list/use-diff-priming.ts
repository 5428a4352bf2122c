import { useQueryClient } from '@tanstack/react-query'
import { useEffect, useMemo, useRef } from 'react'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'
import { diffPriming } from '#ui/changes/code/view/diff-priming.ts'
import { diffFileQuery } from '#ui/changes/data/diff-reads.ts'
import type { ScopeFiles } from '#ui/changes/data/scope-files.ts'

/** In one pass: half of what the viewer reads at a time. */
const mostFiles = 16
const idleLimitMs = 2000

interface DiffPriming {
  /** The rows that are in sight now. */
  onVisibleFiles: (paths: readonly string[]) => void
  onHoverFile: (path: string) => void
}

/** While a viewer is open beside the list, the files that the person may open next get their colours ahead. */
export function useDiffPriming(worktreePath: string, files: ScopeFiles): DiffPriming {
  const client = useBackendClient()
  const queryClient = useQueryClient()
  const latest = useLatest({ files, prime: usePageValue(diffPriming) })
  const cancelPass = useRef<() => void>(undefined)
  useEffect(() => () => cancelPass.current?.(), [])

  return useMemo(() => {
    async function primeFile(path: string): Promise<void> {
      const { prime, files: shown } = latest.current
      const row = shown.summary?.files.find((file) => file.path === path)
      if (!prime || !row || !shown.source) return
      const file = { path, ...(row.oldPath !== undefined && { oldPath: row.oldPath }) }
      const query = diffFileQuery(client, worktreePath, shown.source, file)
      const [diff] = (await queryClient.fetchQuery({ ...query, staleTime: Infinity })).files
      if (diff) await prime(diff, `${worktreePath}:${JSON.stringify(shown.source)}`)
    }
    // Whoever opens the file reads it again, and tells what fails.
    const tryPriming = (path: string) => primeFile(path).catch(() => {})
    return {
      onHoverFile: (path) => void tryPriming(path),
      onVisibleFiles(paths) {
        cancelPass.current?.()
        if (!latest.current.prime) return
        let isCurrent = true
        const pass = async () => {
          for (const path of paths.slice(0, mostFiles)) if (isCurrent) await tryPriming(path)
        }
        const hasIdle = typeof requestIdleCallback === 'function'
        const request = hasIdle
          ? requestIdleCallback(() => void pass(), { timeout: idleLimitMs })
          : setTimeout(() => void pass())
        cancelPass.current = () => {
          isCurrent = false
          if (hasIdle) cancelIdleCallback(request as number)
          else clearTimeout(request)
        }
      },
    }
  }, [client, queryClient, worktreePath, latest])
}
