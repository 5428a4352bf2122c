import { useSyncExternalStore } from 'react'
import { movedWorktrees } from '#ui/changes/data/moved-worktrees.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'
import { createPartsHold, keepForNextPage, type UnfinishedPart } from '#ui/foundation/drafts/for-next-page.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'

/** What somebody typed into a file, and didn't save before the file left its view. */
export interface KeptEdit extends UnfinishedPart {
  path: string
  text: string
  /** The text that the edit began from. Earlier versions kept only its `editHash`. */
  base?: string | undefined
  baseHash: string
  /** The edit goes on in the next view that shows the file, without a question. */
  isCarried?: boolean
  caret?: { line: number; character: number }
}

/** An unsaved edit that a view shows. */
type OpenEdit = Pick<KeptEdit, 'path'>

/**
 * The edits of one worktree that wait to be taken up again, until they are saved or discarded. Whoever types into a file
 * anew has several of it: the one that was kept last comes first, and the others show up behind it.
 */
export interface KeptEdits {
  list: () => readonly KeptEdit[]
  find: (path: string) => KeptEdit | undefined
  keep: (edit: KeptEdit) => void
  /** Answers what it was. `text` names one of several. */
  take: (path: string, text?: string) => KeptEdit | undefined
  /** No view could go on with it, so it waits until somebody asks for it. */
  setAside: (path: string) => void
  /** The file has another path now. */
  rename: (path: string, now: string) => void
  subscribe: (listener: () => void) => () => void
  /** For a view, after each change: which edits it has itself, and how to read them. */
  follow: (readOpen: () => readonly KeptEdit[], open: readonly OpenEdit[]) => void
  /** Lists the edits that are open in all views. */
  listOpen: () => readonly OpenEdit[]
  /** Lists the edits that wait for a view, and those that are open in one. */
  listAll: () => readonly KeptEdit[]
}

/** `save` is called after each change of what `listAll` answers. */
export function createKeptEdits(save: () => void): KeptEdits {
  let edits: readonly KeptEdit[] = []
  const views = new Map<() => readonly KeptEdit[], readonly OpenEdit[]>()
  const holdPage = createPartsHold()
  const changes = new ListenerSet<void>()
  const find = (path: string) => edits.findLast((edit) => edit.path === path)
  function set(next: readonly KeptEdit[]) {
    edits = next
    holdPage(edits)
    changes.call()
    save()
  }
  function setAside(path: string) {
    const edit = find(path)
    if (edit) set(edits.map((each) => (each === edit ? { ...edit, isCarried: false } : each)))
  }
  return {
    list: () => edits,
    find,
    keep(edit) {
      setAside(edit.path)
      set([...edits.filter(({ path, text }) => path !== edit.path || text !== edit.text), edit])
    },
    take(path, text) {
      const edit = text === undefined ? find(path) : edits.find((each) => each.path === path && each.text === text)
      if (edit) set(edits.filter((each) => each !== edit))
      return edit
    },
    setAside,
    rename(path, now) {
      if (find(path)) set(edits.map((edit) => (edit.path === path ? { ...edit, path: now } : edit)))
    },
    subscribe: changes.add,
    follow(readOpen, open) {
      if (open.length > 0) views.set(readOpen, open)
      else if (!views.delete(readOpen)) return
      changes.call()
      save()
    },
    listOpen: () => [...views.values()].flat(),
    listAll: () => [...edits, ...[...views.keys()].flatMap((readOpen) => readOpen())],
  }
}

const byWorktree = new Map<string, KeptEdits>()
let saveAll: (() => void) | undefined

/** All views of a worktree in this page share them. */
export function keptEditsOf(worktreePath: string): KeptEdits {
  saveAll ??= keepForNextPage('edits', readAll, takeOver)
  return byWorktree.getOrInsertComputed(worktreePath, () => createKeptEdits(saveAll!))
}

type LeftEdits = [worktreePath: string, edits: readonly KeptEdit[]][]

function readAll(): LeftEdits | undefined {
  const all = [...byWorktree].map(([worktreePath, kept]): LeftEdits[number] => [worktreePath, kept.listAll()])
  const unsaved = all.filter(([, edits]) => edits.length > 0)
  return unsaved.length > 0 ? unsaved : undefined
}

/** No view may ever show the file, so the person hears of it, and can let go of it here. */
function takeOver(left: LeftEdits): void {
  for (const [worktreePath, edits] of left) {
    const kept = keptEditsOf(worktreePath)
    for (const edit of edits) {
      const { path, text } = edit
      kept.keep({ ...edit, isCarried: false, isLeft: true })
      toast.warning({
        title: translate('fileViewer.draftKept'),
        message: path,
        showCopy: true,
        copyPayload: text,
        actions: [
          {
            label: translate('fileViewer.draftDiscard'),
            effect: 'in-place',
            onClick: () => discardKeptEdit(kept, path, text),
          },
        ],
      })
    }
  }
}

/** The person lets go of what they typed, and can take it back. */
export function discardKeptEdit(kept: KeptEdits, path: string, text?: string): void {
  const edit = kept.take(path, text)
  if (!edit) return
  toast.info({
    title: translate('fileViewer.draftDiscarded'),
    message: path,
    actions: [{ label: translate('common.undo'), effect: 'in-place', onClick: () => kept.keep(edit) }],
  })
}

movedWorktrees.add(({ former, now }) => {
  const edits = byWorktree.get(former.path)
  if (!edits) return
  // Its views keep what is typed in them when they close, which is only after this.
  byWorktree.set(now.path, edits)
  byWorktree.delete(former.path)
  saveAll?.()
})

export const useKeptEdits = ({ subscribe, list }: Pick<KeptEdits, 'subscribe' | 'list'>): readonly KeptEdit[] =>
  useSyncExternalStore(subscribe, list)
