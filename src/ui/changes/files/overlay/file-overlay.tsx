/*
 * Shows one file in an overlay, with a breadcrumb and a folder tree beside the viewer. `shown` is
 * the file on display: it starts as the request and changes when a new request arrives or a file
 * is opened from the tree. The breadcrumb follows from its path, and the tree lists the last
 * folder of it unless another was picked. Steps that replace the file or close the overlay from
 * its own controls go through `leave`, which gives the viewer its say first.
 */
import { Maximize2, Minimize2, PanelLeft, X } from 'lucide-react'
import { useEffect, useEffectEvent, useMemo, useRef, useState } from 'react'
import { baseName } from '#common/text/base-name.ts'
import { OverlayFrame } from '#ui/changes/overlay/frame/overlay-frame.tsx'
import { FileReviewContext, useFileReview } from '#ui/changes/review/file-review.ts'
import type { CommentOrigin } from '#ui/work/git/comment-home.ts'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { treeVisibility } from '#ui/components/panes/file-tree-state.ts'
import { useCommandBus } from '#ui/components/primitives/hotkeys/hotkeys-context.ts'
import { KeyboardZone } from '#ui/components/primitives/hotkeys/keyboard-zone.tsx'
import { useZoneCommand } from '#ui/components/primitives/hotkeys/use-zone-command.ts'
import type { KeyboardZoneRef } from '#ui/components/primitives/hotkeys/zones.ts'
import { OverlayPopOutButton } from '#ui/components/panes/overlay-pop-out.tsx'
import { useFileViewerLayout } from '#ui/components/panes/use-file-viewer-layout.ts'
import { useCompactLayout } from '#ui/foundation/compact-layout.ts'
import { useHomeFolder } from '#ui/foundation/home-folder.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useLocateFile } from '../disk/use-locate-file.ts'
import type { FileCodeView } from '../viewer/file-code-view.ts'
import { FileViewer, type FileViewerHandle } from '../viewer/file-viewer.tsx'
import { PaneHeader } from '../viewer/pane-header.tsx'
import { breadcrumbOf } from './breadcrumb.ts'
import { useOpenFileWindow } from './open-file-window.ts'
import { FolderPath } from './folder-path.tsx'
import { FolderTree } from './folder-tree.tsx'
import styles from './overlay.module.css'

/**
 * Compared by identity: a new object counts as a new request even when it names the same path.
 */
export interface FileOverlayRequest {
  /** Absolute. */
  path: string
  line?: number
  /**
   * Only 'link' makes a difference here, through the viewer's `opensPage`. Files opened from the
   * tree count as 'menu'.
   */
  source: 'menu' | 'tab' | 'link' | 'attachment'
}

export interface FileOverlayProps {
  request: FileOverlayRequest
  /** The conversation that gets the comments on the file. */
  origin?: CommentOrigin | undefined
  /** Gives the focus back to where the file was opened from. */
  restoreFocus?: () => void
  onClose: () => void
}

/** A file over the page, with the folders around it. */
export function FileOverlay({ request, origin, restoreFocus, onClose }: FileOverlayProps) {
  const t = useTranslation()
  const viewer = useRef<FileViewerHandle>(null)
  const surface = useRef<HTMLDivElement>(null)
  // Kept apart from `request`, because opening a file in the tree changes what is shown while the
  // request stays as it was.
  const [shown, setShown] = useState(request)
  // Hands the step to the viewer, which then decides when it runs. Before a viewer is mounted
  // there is nothing to ask, and the step runs at once.
  const leave = (step: () => void) => (viewer.current ? viewer.current.leave(step) : step())
  // Somebody asks for another file while this one is open.
  const follow = useEffectEvent(() => {
    // On mount both are the same object, so nothing happens.
    if (request !== shown) leave(() => setShown(request))
  })
  // Only a new request may trigger this. If the effect also depended on `shown`, opening a file in
  // the tree would run it again and bring the old request back.
  useEffect(() => follow(), [request])

  const { path, line, source } = shown
  const { location } = useLocateFile(path)
  const review = useFileReview(location, origin, onClose)
  const home = useHomeFolder()

  // A folder is shown as what stands in it.
  const isFolder = location?.kind === 'directory'
  // `breadcrumbOf` drops the last part of a path as the file's name. The added slash makes that
  // part empty, so '/work/src/' still ends at the folder '/work/src'. Until the location is known,
  // the path is treated as a file's.
  const segments = useMemo(() => breadcrumbOf(isFolder ? `${path}/` : path, home), [path, home, isFolder])
  // A path without any folder, such as 'a.ts', has no segments; the path itself then stands in.
  const ownFolder = segments.at(-1)?.folder ?? path
  // Stored with the path it was picked for. Once another path is shown the pick no longer matches
  // and the file's own folder applies, without an effect to reset it.
  const [picked, setPicked] = useState<{ path: string; folder: string }>()
  const folder = picked?.path === path ? picked.folder : ownFolder

  // The getter is passed as the initialiser, so the stored choice is read only on the first
  // render.
  const [treeWanted, setTreeWanted] = useState(treeVisibility.get)
  const layout = useFileViewerLayout(treeWanted, setTreeWanted, 'file-overlay')
  const isCompact = useCompactLayout()
  const openWindow = useOpenFileWindow()
  const name = baseName(path)
  // Made once and kept: the command and the `KeyboardZone` below must refer to the same object
  // across renders.
  const [zone] = useState((): KeyboardZoneRef => ({ name: 'changes' }))
  // Filled by the viewer's `onView` and read when the command fires, so the command reaches the
  // current view and does nothing while there is none.
  const code = useRef<FileCodeView>(undefined)
  useZoneCommand(useCommandBus(), 'changes-comment', () => void code.current?.commentOnSelection(), {
    zone,
    fallbackWhenNoZone: true,
  })
  /** The tree stays where the person found the file in it. */
  function openFile(next: string) {
    // With '/work' listed, opening '/work/src/a.ts' would move the tree to '/work/src'. Picking
    // the present folder for the new path prevents that. Both updates wait inside `leave`, so the
    // pick isn't recorded unless the file changes too. The new request has no line, so one from a
    // link isn't carried over.
    leave(() => {
      setShown({ path: next, source: 'menu' })
      setPicked({ path: next, folder })
    })
  }

  return (
    <FileReviewContext value={review}>
      <OverlayFrame
        label={name}
        maximized={layout.maximized}
        layout={layout}
        initialFocus={surface}
        onEscape={() => false}
        onClose={() => leave(onClose)}
        {...(restoreFocus && { restoreFocus })}
      >
        <KeyboardZone zone={zone}>
          <div ref={surface} tabIndex={-1} className={styles.overlay}>
            <div ref={layout.measureBody} className={styles.columns}>
              {layout.treeShown && (
                <aside className={styles.tree} style={{ width: `${layout.treeWidthPct}%` }}>
                  <FolderPath
                    segments={segments}
                    folder={folder}
                    onPick={(next) => setPicked({ path, folder: next })}
                  />
                  <FolderTree key={folder} folder={folder} path={path} onOpen={openFile} />
                </aside>
              )}
              <FileViewer
                ref={viewer}
                path={path}
                line={line}
                opensPage={source === 'link'}
                onView={(view) => (code.current = view)}
                renderHeader={(controls) => (
                  <PaneHeader
                    {...controls}
                    path={path}
                    leading={
                      !layout.tooNarrowForTree && (
                        <IconButton
                          size="xs"
                          label={t(layout.treeShown ? 'fileOverlay.hideTree' : 'fileOverlay.showTree')}
                          aria-pressed={layout.treeShown}
                          onClick={layout.toggleTree}
                        >
                          <PanelLeft aria-hidden />
                        </IconButton>
                      )
                    }
                    trailing={
                      <>
                        {openWindow && (
                          <OverlayPopOutButton
                            onPopOut={() =>
                              leave(() => {
                                // Runs inside `leave`, like closing: the overlay goes away only
                                // once the viewer lets the step run, and after the window was
                                // asked for. A line is passed on whenever it is defined, 0
                                // included.
                                openWindow({ file: path, ...(line !== undefined && { line }) })
                                onClose()
                              })
                            }
                          />
                        )}
                        {!isCompact && (
                          <IconButton
                            size="xs"
                            label={t(layout.maximized ? 'layout.restoreSize' : 'layout.maximize')}
                            onClick={() => layout.setMaximized(!layout.maximized)}
                          >
                            {layout.maximized ? <Minimize2 aria-hidden /> : <Maximize2 aria-hidden />}
                          </IconButton>
                        )}
                        <IconButton size="xs" label={t('common.close')} onClick={() => leave(onClose)}>
                          <X aria-hidden />
                        </IconButton>
                      </>
                    }
                  />
                )}
              />
            </div>
          </div>
        </KeyboardZone>
      </OverlayFrame>
    </FileReviewContext>
  )
}
