/** The size of a row's content box. */
interface RowSize {
  inlineSize: number
  blockSize: number
}

/** Sizes this close are the same: browsers round them. */
const tolerancePx = 1

/** Rows that must not become smaller, as their pictures are still to come. */
const locks = new WeakMap<HTMLElement, RowSize>()
let observer: ResizeObserver | undefined

/** Watches the size of a row as long as it is on the page. Answers how to stop. */
export function observeRowSize(row: HTMLElement): () => void {
  observer ??= new ResizeObserver((changes) => {
    for (const { target, contentBoxSize } of changes) {
      const size = contentBoxSize[0]
      if (size && target instanceof HTMLElement) takeSize(target, size)
    }
  })
  observer.observe(row)
  return () => observer?.unobserve(row)
}

function takeSize(row: HTMLElement, { inlineSize, blockSize }: RowSize): void {
  const lock = locks.get(row)
  if (lock && hasOutgrown(lock, { inlineSize, blockSize })) {
    // Not at once: a change of size inside the observer would call it again.
    requestAnimationFrame(() => releaseRow(row))
    return
  }
  if (lock) applyLock(row, { inlineSize, blockSize })
}

/** Another width wraps the text anew, and a row that needs more room than before knows its size itself. */
const hasOutgrown = (lock: RowSize, { inlineSize, blockSize }: RowSize) =>
  Math.abs(inlineSize - lock.inlineSize) > tolerancePx || blockSize > lock.blockSize + tolerancePx

function applyLock(row: HTMLElement, size: RowSize): void {
  locks.set(row, size)
  row.style.minHeight = `${size.blockSize}px`
}

export function releaseRow(row: HTMLElement): void {
  if (!locks.delete(row)) return
  row.style.minHeight = ''
}

/**
 * A row that comes back on the page keeps the height that it had, until its pictures are loaded: else everything
 * beside it would move twice. Answers how to stop.
 */
export function lockUntilLoaded(row: HTMLElement, readBlockSize: () => number | undefined): () => void {
  const isLoading = () => [...row.querySelectorAll('img')].some((image) => !image.complete)
  // Only then: the list lays out the whole page for the answer, and most rows have no pictures.
  const blockSize = isLoading() ? readBlockSize() : undefined
  if (blockSize === undefined) return () => {}
  applyLock(row, { inlineSize: row.clientWidth, blockSize })
  const controller = new AbortController()
  const listen = (name: string, listener: () => void) =>
    row.addEventListener(name, listener, { capture: true, signal: controller.signal })
  const release = () => {
    controller.abort()
    releaseRow(row)
  }
  const releaseWhenLoaded = () => {
    if (!isLoading()) release()
  }
  listen('load', releaseWhenLoaded)
  listen('error', releaseWhenLoaded)
  // Whoever closes something in the row wants to see it shrink.
  listen('click', release)
  return release
}
