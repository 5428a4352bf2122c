/** Where the focus is in a list of worktrees: in which row, and on what of it. */
export interface ListFocus {
  /** Null outside the rows. */
  pillId: string | null
  /** `pill` is the row itself. */
  identity: 'pill' | { key: string }
}

export interface ListFocusMemory {
  last: ListFocus | null
  /** Set before a change that draws the list anew. */
  pending: ListFocus | null
}

const pillOf = (element: Element) => element.closest<HTMLElement>('[data-pill-id]')
const keyOf = (element: Element) => element.closest<HTMLElement>('[data-roving-key]')?.dataset.rovingKey

/** For the focus that enters the list. A row that it reaches by key comes into view whole. */
export function rememberWorktreeListFocus(
  memory: ListFocusMemory,
  target: Element,
  scroller: HTMLElement | null,
): void {
  const pill = pillOf(target)
  if (!pill) return
  const key = target === pill ? undefined : keyOf(target)
  memory.last = { pillId: pill.dataset.pillId ?? null, identity: key === undefined ? 'pill' : { key } }
  if (!scroller?.contains(pill) || !target.matches(':focus-visible')) return
  const [view, row] = [scroller.getBoundingClientRect(), pill.getBoundingClientRect()]
  if (row.top < view.top) scroller.scrollTop -= view.top - row.top
  else if (row.bottom > view.bottom) scroller.scrollTop += row.bottom - view.bottom
}

const focusIfElsewhere = (element: HTMLElement | null | undefined) => {
  if (element && element !== document.activeElement) element.focus()
}

/** After the list was drawn anew. With `keepOnPill`, the row that had the focus has it until the change is over. */
export function restoreWorktreeListFocus(
  memory: ListFocusMemory,
  pillId: string | null,
  list: HTMLElement | null,
  keepOnPill: boolean,
): void {
  const { pending } = memory
  if (!pending || !list || pending.pillId !== pillId) return
  const { activeElement } = document
  const isLost = !activeElement || activeElement === document.body
  if (!isLost && !list.contains(activeElement)) {
    if (pillId !== null) memory.pending = null
    return
  }
  const { identity } = pending
  const findByKey = (root: Element, key: string) =>
    [...root.querySelectorAll<HTMLElement>('[data-roving-key]')].find(
      (element) => element.dataset.rovingKey === key && !element.closest('[inert]'),
    )
  if (pillId === null) {
    const found = identity === 'pill' ? undefined : findByKey(list, identity.key)
    if (!found) return
    memory.pending = null
    return focusIfElsewhere(found)
  }
  const pill = [...list.querySelectorAll<HTMLElement>('[data-pill-id]')].find(
    ({ dataset }) => dataset.pillId === pillId,
  )
  if (!pill) return
  if (keepOnPill) {
    if (isLost) focusIfElsewhere(identity === 'pill' ? pill : findByKey(pill, 'identity'))
    return
  }
  memory.pending = null
  focusIfElsewhere(identity === 'pill' ? pill : findByKey(pill, identity.key))
}
