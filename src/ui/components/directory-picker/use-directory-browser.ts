/*
 * Keeps the state behind the picker: which folder is shown, what is highlighted in it and what
 * went wrong with a typed path. Listings go through the query cache, both for the folder on screen
 * and for the reads that look ahead before anything is opened. Those reads take time, so opening a
 * folder or starting another read raises a shared counter, and an answer that comes back to a
 * changed counter is dropped. Making a folder marks the cached listings of its parent as outdated.
 */
import { keepPreviousData, queryOptions, useMutation, useQuery, useQueryClient } from '@tanstack/react-query'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { baseName } from '#common/text/base-name.ts'
import type { DirectoryListing } from '#contract/requests/directories.ts'
import { queryKeyMatchers, queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { closestName } from './entries.ts'
import { joinPath, resolveTyped } from './picker-paths.ts'

/** An empty path is the home folder. */
export const listingQuery = ({ app }: Pick<BackendClient, 'app'>, path: string) =>
  queryOptions({ queryKey: queryKeys.directoryListings(path), queryFn: () => app.listDirectory(path), staleTime: 0 })

/** Makes a folder. Whatever shows its parent reads it anew. */
export function useCreateDirectory() {
  const { app } = useBackendClient()
  const queryClient = useQueryClient()
  return useMutation({
    mutationFn: ({ parent, name }: { parent: string; name: string }) => app.createDirectory(parent, name),
    onSuccess: (_path, { parent }) =>
      queryClient.invalidateQueries({
        predicate({ queryKey, state }) {
          const asked = queryKeyMatchers.directoryListings.parse(queryKey)
          // The home folder may be cached under the empty path, so the path in the answer is
          // compared as well as the one asked for.
          return asked !== undefined && (asked.path === parent || (state.data as DirectoryListing)?.path === parent)
        },
      }),
  })
}

export interface TypedPathError {
  listing: DirectoryListing
  /** What was perhaps meant. */
  suggestion?: string | undefined
}

interface FoundPlace {
  path: string
  isFile: boolean
}

/** The folder that a picker shows, and what is highlighted in it. */
export function useDirectoryBrowser(start: string | undefined, mode: 'directory' | 'file-path') {
  const client = useBackendClient()
  const queryClient = useQueryClient()
  // Null until the starting folder is settled, which keeps the query off; an empty string already
  // means the home folder.
  const [folder, setFolder] = useState<string | null>(null)
  const [highlighted, highlight] = useState<string | null>(null)
  const [typedError, setTypedError] = useState<TypedPathError | null>(null)
  const [isClosest, setClosest] = useState(false)
  // The number of the newest navigation. It is a ref because running reads have to see its current
  // value, not that of their render.
  const latest = useRef(0)
  const read = (path: string) => queryClient.fetchQuery(listingQuery(client, path))
  // The former listing stays on screen while the next one loads; isLoading is true for that time.
  const { data, error, isPlaceholderData } = useQuery({
    ...listingQuery(client, folder ?? ''),
    enabled: folder !== null,
    placeholderData: keepPreviousData,
  })

  function open(path: string, name: string | null = null): void {
    latest.current += 1
    setFolder(path)
    highlight(name)
    setTypedError(null)
    setClosest(false)
  }

  /** A folder that somebody remembers may be gone. What held it is shown instead. */
  const begin = useEffectEvent(async () => {
    const own = ++latest.current
    const asked = await read(start ?? '').catch(() => read(''))
    let found = asked
    // Climbs until a folder exists: if '/a/b/c' and '/a/b' are gone, '/a' is shown. Other errors,
    // such as a denied permission, end the climb and are shown for that folder.
    while (found.errorCode === 'ENOENT' && found.parent) found = await read(found.parent)
    if (latest.current !== own) return
    open(found.path)
    // This has to follow open, which resets the flag.
    setClosest(found !== asked)
  })
  useEffect(() => {
    // The list then reads the home folder itself, and says why it can't.
    begin().catch(() => setFolder(''))
  }, [])

  async function goTo(typed: string): Promise<FoundPlace | undefined> {
    if (typed.trim() === '') return undefined
    const own = ++latest.current
    const found = await read(resolveTyped(typed, data?.path ?? ''))
    // The parent's listing serves two ends: it is the folder to show when a file was typed, and it
    // holds the names to compare with a misspelt one.
    const holder = found.error !== undefined && found.parent ? await read(found.parent) : undefined
    // Something else was opened meanwhile.
    if (latest.current !== own) return undefined
    const name = baseName(found.path)
    const isFile = found.errorCode === 'ENOTDIR'
    if (found.error === undefined) open(found.path)
    else if (holder && isFile && mode === 'file-path') open(holder.path, name)
    else {
      // Names are compared just for a place that doesn't exist. The suggestion is a whole path:
      // 'wep' typed in '/code' beside a folder 'web' gives '/code/web'.
      const names = found.errorCode === 'ENOENT' ? (holder?.entries ?? []).map((entry) => entry.name) : []
      const closest = closestName(names, name)
      setTypedError({ listing: found, suggestion: closest && holder && joinPath(holder.path, closest) })
      return undefined
    }
    return { path: found.path, isFile }
  }

  return {
    /** Absolute; empty until it is known. */
    path: data?.path ?? '',
    listing: data,
    isLoading: folder === null || isPlaceholderData,
    error,
    highlighted,
    highlight,
    open,
    // The folder that was left is highlighted in its parent: going up from '/home/ada' shows
    // '/home' with 'ada' marked.
    up: () => {
      if (data?.parent) open(data.parent, baseName(data.path))
    },
    typedError,
    clearTypedError: () => setTypedError(null),
    isClosest,
    /** Answers what was found; nothing when the text leads nowhere. */
    goTo,
  }
}

export type DirectoryBrowser = ReturnType<typeof useDirectoryBrowser>
