import { useQuery } from '@tanstack/react-query'
import { Suspense, useEffect, useMemo, useState } from 'react'
import type { DiffSource, DiffSummaryFile } from '#common/git/diffs.ts'
import { createHttpTransport } from '#ui/foundation/client/http-transport.ts'
import { diffFileKey, useDiffFiles, useDiffSearch } from '#ui/changes/data/diff-reads.ts'
import { CodeFindBar } from '#ui/changes/code/find/find-bar.tsx'
import { useCodeFind, useUnheldMatches } from '#ui/changes/code/find/use-code-find.ts'
import { buildFileDiff, buildPlaceholderDiff } from '#ui/changes/code/patch/file-diffs.ts'
import { createFullTexts } from '#ui/changes/code/patch/full-texts.ts'
import type { SelectionSurface } from '#ui/changes/code/selection-surface.ts'
import { createCodeSelection } from '#ui/changes/code/selection/code-selection.ts'
import { CodeStack } from '#ui/changes/code/view/code-stack.tsx'
import { FilePath } from '#ui/changes/code/view/file-path.tsx'
import type { ViewerItem } from '#ui/changes/code/viewer-item.ts'
import { ToastHost } from '#ui/shell/toasts/toast-host.tsx'
import { drawPage } from '../draw-page.tsx'

// The changes of a working tree, as the address names it: `?token=…&repository=PATH`. Only files on screen are read.

const parameters = new URLSearchParams(location.search)
const repoPath = parameters.get('repository') ?? ''
const client = createHttpTransport({ token: parameters.get('token') ?? '' })
const source: DiffSource = { kind: 'base', baseSha: 'HEAD' }
const selection = createCodeSelection()
const noFiles: readonly DiffSummaryFile[] = []

export const codePage = {
  surface: undefined as SelectionSurface | undefined,
  selection,
  readFiles: 0,
}
Object.assign(window, { codePage })

function Changes() {
  const { data } = useQuery({ queryKey: ['summary'], queryFn: () => client.git.diffBaseSummary(repoPath, 'HEAD') })
  const files = data?.files ?? noFiles
  const [wanted, setWanted] = useState<ReadonlySet<string>>(new Set())
  const { loaded } = useDiffFiles(
    repoPath,
    source,
    useMemo(() => files.filter(({ path }) => wanted.has(path)).map(({ path }) => ({ path })), [files, wanted]),
  )
  useEffect(() => void Object.assign(codePage, { readFiles: loaded.size }), [loaded])
  const [texts] = useState(() =>
    createFullTexts({
      findFile: (name) => ({ path: name, status: 'modified' }),
      readContents: async (file) => (await client.git.getFileContents(repoPath, { ...source, files: [file] }))[0],
      onStaleDiff: () => {},
      onNewText: () => {},
    }),
  )
  const [known] = useState(() => new Map<string, { from: unknown; item: ViewerItem }>())
  const items = useMemo(
    () =>
      files.map((file): ViewerItem => {
        const read = loaded.get(diffFileKey({ path: file.path }))?.files[0]
        const before = known.get(file.path)
        if (before?.from === (read ?? file)) return before.item
        const fileDiff = (read && buildFileDiff(read, 'base')) ?? buildPlaceholderDiff(file, 'base')
        const item: ViewerItem = { id: file.path, type: 'diff', fileDiff, version: (before?.item.version ?? 0) + 1 }
        known.set(file.path, { from: read ?? file, item })
        return item
      }),
    [files, loaded, known],
  )

  const [surface, setSurface] = useState<SelectionSurface>()
  const controls = useCodeFind({ kind: 'stack', offersScope: true, surface, selection, items, texts })
  const { data: found } = useDiffSearch(repoPath, source, controls.search)
  const unheld = useMemo(
    () =>
      (found?.files ?? [])
        .filter(({ path }) => !loaded.has(path))
        .map(({ path, matches }) => ({ itemId: path, count: matches })),
    [found, loaded],
  )
  useUnheldMatches(controls, unheld)
  if (files.length === 0) return null
  return (
    <div ref={controls.areaRef} style={{ position: 'relative', height: '100vh' }}>
      <CodeFindBar controls={controls} />
      <Suspense>
        <CodeStack
          label="Changes"
          items={items}
          split={parameters.has('split')}
          wrap={false}
          texts={texts}
          selection={selection}
          armedEditor={() => undefined}
          renderCustomHeader={({ id }) => (
            <div style={{ padding: '8px 16px' }}>
              <FilePath path={id} />
            </div>
          )}
          onSurface={(next) => {
            codePage.surface = next
            setSurface(next)
          }}
          onRendered={({ itemIds }) => {
            if (itemIds.some((id) => !wanted.has(id))) setWanted(new Set([...wanted, ...itemIds]))
          }}
        />
      </Suspense>
      <ToastHost />
    </div>
  )
}

drawPage(client, [], <Changes />)
