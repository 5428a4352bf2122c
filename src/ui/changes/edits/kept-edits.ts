import { useSyncExternalStore } from 'react'
import { movedWorktrees } from '#ui/changes/data/moved-worktrees.ts'
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'
import { createUnsavedHold } from '#ui/foundation/unsaved-work.ts'

/** What somebody typed into a file, and didn't save before the file left its view. */
export interface KeptEdit {
  path: string
  text: string
  /** The `editHash` of the text that the edit began from. */
  baseHash: string
  /** It goes on in the next view that shows the file, without a question. */
  isCarried?: boolean
  caret?: { line: number; character: number }
}

/**
 * The edits of one worktree that wait to be taken up again, until they are saved or discarded. Whoever types into a file
 * anew has several of it: the one that was kept last comes first, and the others show up behind it.
 */
export interface KeptEdits {
  list: () => readonly KeptEdit[]
  find: (path: string) => KeptEdit | undefined
  keep: (edit: KeptEdit) => void
  /** Answers what it was. */
  take: (path: string) => KeptEdit | undefined
  /** No view could go on with it, so it waits until somebody asks for it. */
  setAside: (path: string) => void
  /** The file has another path now. */
  rename: (path: string, now: string) => void
  subscribe: (listener: () => void) => () => void
}

export function createKeptEdits(): KeptEdits {
  let edits: readonly KeptEdit[] = []
  const holdPage = createUnsavedHold()
  const changes = new ListenerSet<void>()
  const find = (path: string) => edits.findLast((edit) => edit.path === path)
  function set(next: readonly KeptEdit[]) {
    edits = next
    holdPage(edits.length > 0)
    changes.call()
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
    take(path) {
      const edit = find(path)
      if (edit) set(edits.filter((each) => each !== edit))
      return edit
    },
    setAside,
    rename(path, now) {
      if (find(path)) set(edits.map((edit) => (edit.path === path ? { ...edit, path: now } : edit)))
    },
    subscribe: changes.add,
  }
}

const byWorktree = new Map<string, KeptEdits>()

/** All views of a worktree in this page share them. */
export const keptEditsOf = (worktreePath: string): KeptEdits =>
  byWorktree.getOrInsertComputed(worktreePath, createKeptEdits)

movedWorktrees.add(({ former, now }) => {
  const edits = byWorktree.get(former.path)
  if (!edits) return
  // Its views keep what is typed in them when they close, which is only after this.
  byWorktree.set(now.path, edits)
  byWorktree.delete(former.path)
})

export const useKeptEdits = ({ subscribe, list }: Pick<KeptEdits, 'subscribe' | 'list'>): readonly KeptEdit[] =>
  useSyncExternalStore(subscribe, list)
